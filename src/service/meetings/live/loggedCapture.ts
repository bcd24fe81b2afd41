import type { MeetingCaptureEvent, MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { isNumber, textOrNull } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { roundTo } from '../../../shared/roundTo.ts';
import { SLEPT_MS } from '../../core/timeAsleep.ts';
import { type CaptureOptions, MeetingCaptureSession } from '../capture/meetingCaptureSession.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import type { MeetingChunk } from './records.ts';

const MEETING_CAPTURE_EVENT_TYPES = new Set<unknown>([
  'mic-stalled',
  'mic-track-ended',
  'mic-recovering',
  'mic-restarted',
  'mic-restart-failed',
  'mic-capture-failed',
]);

const roundedOrNull = (value: unknown) => (isNumber(value) ? Math.round(value) : null);

/** Notes what a window says of its microphone, also when no meeting runs or it speaks of an earlier one. */
export function recordMeetingCaptureEvent(
  capture: MeetingCaptureSession | undefined,
  sessionId: unknown,
  event: MeetingCaptureEvent | null | undefined,
  log: LogMeetingEvent,
): void {
  if (!event || !MEETING_CAPTURE_EVENT_TYPES.has(event.type)) return;
  const stats = capture?.stats();
  const currentSession =
    stats !== undefined && (typeof sessionId !== 'string' || sessionId === stats.sessionId);
  if (currentSession && event.type === 'mic-restarted') capture?.markRestart('mic');
  log(event.type, {
    noteId: stats?.noteId ?? null,
    sessionId: textOrNull(sessionId),
    currentSession,
    reason: textOrNull(event.reason),
    gapMs: roundedOrNull(event.gapMs),
    attempt: roundedOrNull(event.attempt),
    error: textOrNull(event.error),
  });
}

interface LoggedCaptureNeeds {
  log: LogMeetingEvent;
  timeAsleep(): number;
  /** Whether the disk takes the sound. Called at each change. */
  onSoundKept(isKept: boolean): void;
  /** Called once, with its length in milliseconds. */
  onSlept(length: number): void;
  /** Before a chunk that comes so much later than the one before it ended. */
  onGap(track: MeetingTrackKind, seconds: number): void;
}

/** A meeting's raw capture, with a line in the diagnostics log for all that is notable about it. */
export class LoggedCapture {
  readonly capture: MeetingCaptureSession;
  readonly #log: LogMeetingEvent;
  readonly #startedAt = Date.now();
  readonly #tracksHeard = new Set<MeetingTrackKind>();
  readonly #needs: LoggedCaptureNeeds;
  readonly #sleptBefore: number;
  readonly #failing = new Set<MeetingTrackKind>();
  #hasSlept = false;

  constructor(options: CaptureOptions, needs: LoggedCaptureNeeds) {
    this.#needs = needs;
    this.#sleptBefore = needs.timeAsleep();
    this.#log = (event, fields) =>
      needs.log(event, { noteId: options.noteId, sessionId: options.sessionId, ...fields });
    this.capture = new MeetingCaptureSession({
      ...options,
      onWriteFailure: (track, error) => {
        this.#log('capture-write-failed', { track, error: messageOf(error) });
        if (this.#failing.size === 0) needs.onSoundKept(false);
        this.#failing.add(track);
      },
      onWriteRecovery: (track) => {
        this.#log('capture-write-recovered', { track });
        if (this.#failing.delete(track) && this.#failing.size === 0) needs.onSoundKept(true);
      },
    });
  }

  /** False once the capture has ended, or the computer has slept: what is said after that belongs to another one. */
  writeMeetingCapture(track: MeetingTrackKind, { bytes, synthetic }: MeetingChunk): boolean {
    this.#noticeSleep();
    if (this.#hasSlept) return false;
    const { written, paddedSeconds } = this.capture.write(track, bytes, { synthetic });
    if (written && !synthetic && !this.#tracksHeard.has(track)) {
      this.#tracksHeard.add(track);
      this.#log('first-chunk', { track, afterStartMs: Date.now() - this.#startedAt });
    }
    if (paddedSeconds > 0) {
      this.#log('capture-gap', { track, seconds: roundTo(1, paddedSeconds) });
      this.#needs.onGap(track, paddedSeconds);
    }
    return written;
  }

  /** The sources go on as if nothing had been, so the rest of the meeting would stand too early by all that time. */
  #noticeSleep(): void {
    const slept = this.#needs.timeAsleep() - this.#sleptBefore;
    if (this.#hasSlept || slept <= SLEPT_MS) return;
    this.#hasSlept = true;
    this.#log('computer-slept', { seconds: Math.round(slept / 1000) });
    this.#needs.onSlept(slept);
  }
}
