import type { MeetingAutoEndReason, MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import {
  computePcm16Rms,
  MEETING_MIC_ACTIVITY_RMS,
  MEETING_SYSTEM_ACTIVITY_RMS,
} from '../../../shared/speech/audioUtils.ts';
import type { MicOwnership } from './microphone/audioActivityDetector.ts';
import { SHORTEST_CALL_MS } from './recordedCall.ts';

/** For so long a channel counts as active after its last sound: others pause between their words. */
const MIC_ACTIVITY_TAIL_MS = 2000;
const SYSTEM_ACTIVITY_TAIL_MS = 1000;
/** In a room people read, think and have a break. */
const SILENCE_WINDOW_MS = 15 * 60_000;
/** Some programs let go of the microphone while their user is muted, and the others pause as well. */
const CALL_OVER_MS = 60_000;
/** Two looks at the clock that lie further apart had the machine's sleep between them. */
const TICK_GAP_MS = 5000;

/** Whether a channel is audible, by its energy alone: some sources send digital silence without a pause. */
class Channel {
  readonly #floor: number;
  readonly #tailMs: number;
  #wasHeard = false;
  #heardAt = -Infinity;
  isActive = false;

  get wasEverHeard(): boolean {
    return this.#heardAt > -Infinity;
  }

  constructor(floor: number, tailMs: number) {
    this.#floor = floor;
    this.#tailMs = tailMs;
  }

  record(bytes: Uint8Array): void {
    this.#wasHeard ||= computePcm16Rms(bytes) >= this.#floor;
  }

  tick(now: number): void {
    if (this.#wasHeard) this.#heardAt = now;
    this.#wasHeard = false;
    this.isActive = now - this.#heardAt < this.#tailMs;
  }
}

/** What the end of the meeting is told by. */
type Evidence =
  /** Another program has the microphone: the call goes on. */
  | { kind: 'held'; since: number }
  /** It has let go. Noise in the room counts for nothing, but the others' voices do: some programs let go while muted. */
  | { kind: 'released'; quietSince: number | null }
  | { kind: 'silence'; quietSince: number; appEndedAt: number | null };

const silenceFrom = (now: number): Evidence => ({ kind: 'silence', quietSince: now, appEndedAt: null });

/** Decides when the meeting of one recording is over. It owns no timer; `tick` is called about once a second. */
export class AutoEndController {
  readonly #channels: Record<MeetingTrackKind, Channel> = {
    mic: new Channel(MEETING_MIC_ACTIVITY_RMS, MIC_ACTIVITY_TAIL_MS),
    system: new Channel(MEETING_SYSTEM_ACTIVITY_RMS, SYSTEM_ACTIVITY_TAIL_MS),
  };
  #evidence: Evidence;
  #lastLookAt: number;
  #hasHeard: boolean;

  /** `hasHeard`: the recording goes on with an earlier one. */
  constructor(ownership: MicOwnership, now: number, hasHeard = false) {
    this.#lastLookAt = now;
    this.#hasHeard = hasHeard;
    this.#evidence = ownership === 'held' ? { kind: 'held', since: now } : silenceFrom(now);
  }

  get hasHeard(): boolean {
    return this.#hasHeard;
  }

  recordChunk(source: MeetingTrackKind, bytes: Uint8Array): void {
    this.#channels[source].record(bytes);
  }

  handleExternalMicState(ownership: MicOwnership, now: number): void {
    const evidence = this.#evidenceAt(now);
    if (ownership === 'unknown') this.#evidence = silenceFrom(now);
    else if (ownership === 'held' && evidence.kind !== 'held') this.#evidence = { kind: 'held', since: now };
    else if (ownership === 'free' && evidence.kind === 'held') {
      const wasCall = now - evidence.since >= SHORTEST_CALL_MS;
      this.#evidence = wasCall
        ? { kind: 'released', quietSince: this.#channels.system.isActive ? null : now }
        : silenceFrom(now);
    }
  }

  /** The last meeting application has gone. One that nobody was heard through had no part in this meeting. */
  handleMeetingProcessExit(now: number): void {
    const evidence = this.#evidenceAt(now);
    if (evidence.kind === 'silence' && this.#channels.system.wasEverHeard) evidence.appEndedAt = now;
  }

  tick(now: number): MeetingAutoEndReason | null {
    const evidence = this.#evidenceAt(now);
    const { mic, system } = this.#channels;
    const before = { mic: mic.isActive, system: system.isActive };
    mic.tick(now);
    system.tick(now);
    this.#hasHeard ||= mic.isActive || system.isActive;
    if (evidence.kind === 'held') return null;
    if (evidence.kind === 'released') {
      evidence.quietSince = system.isActive ? null : (evidence.quietSince ?? now);
      return now - (evidence.quietSince ?? now) >= CALL_OVER_MS ? 'mic-released' : null;
    }
    if ((mic.isActive && !before.mic) || (system.isActive && !before.system)) evidence.appEndedAt = null;
    if (mic.isActive || system.isActive || before.mic || before.system) evidence.quietSince = now;
    // Whoever starts a minute or an hour early still means to record what comes
    if (!this.#hasHeard) return null;
    const { quietSince, appEndedAt } = evidence;
    if (appEndedAt === null) return now - quietSince >= SILENCE_WINDOW_MS ? 'silence' : null;
    return now - Math.max(quietSince, appEndedAt) >= CALL_OVER_MS ? 'process-exit' : null;
  }

  /** What was measured before a sleep counts anew from the wake. */
  #evidenceAt(now: number): Evidence {
    if (now - this.#lastLookAt > TICK_GAP_MS) {
      this.#evidence = this.#evidence.kind === 'held' ? { kind: 'held', since: now } : silenceFrom(now);
    }
    this.#lastLookAt = now;
    return this.#evidence;
  }
}
