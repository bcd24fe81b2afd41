import type { MeetingCaptureEvent, MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { TRACKS } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { SLEPT_MS, timeAsleep } from '../../core/timeAsleep.ts';
import { roundTo } from '../capture/captureTrack.ts';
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

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
const numberOrNull = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : null);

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
    gapMs: numberOrNull(event.gapMs),
    attempt: numberOrNull(event.attempt),
    error: textOrNull(event.error),
  });
}

/** A meeting's raw capture, with a line in the diagnostics log for all that is notable about it. */
export class LoggedCapture {
  readonly capture: MeetingCaptureSession;
  readonly #log: LogMeetingEvent;
  readonly #startedAt = Date.now();
  readonly #tracksHeard = new Set<MeetingTrackKind>();
  #hasFailed = false;
  #sleptBefore = timeAsleep();

  /** `onSoundLost` is called once, however often the disk refuses. */
  constructor(options: CaptureOptions, log: LogMeetingEvent, onSoundLost: () => void) {
    this.#log = (event, fields) =>
      log(event, { noteId: options.noteId, sessionId: options.sessionId, ...fields });
    this.capture = new MeetingCaptureSession({
      ...options,
      onWriteFailure: (track, error) => {
        this.#log('capture-write-failed', { track, error: messageOf(error) });
        if (!this.#hasFailed) onSoundLost();
        this.#hasFailed = true;
      },
    });
  }

  /** False once the capture has ended. */
  writeMeetingCapture(track: MeetingTrackKind, { bytes, synthetic }: MeetingChunk): boolean {
    this.#noticeSleep();
    const { written, paddedSeconds } = this.capture.write(track, bytes, { synthetic });
    if (written && !synthetic && !this.#tracksHeard.has(track)) {
      this.#tracksHeard.add(track);
      this.#log('first-chunk', { track, afterStartMs: Date.now() - this.#startedAt });
    }
    if (paddedSeconds > 0) this.#log('capture-gap', { track, seconds: roundTo(1, paddedSeconds) });
    return written;
  }

  /** A capture goes on after the computer's sleep as if nothing had been, and would stand too early by all that time. */
  #noticeSleep(): void {
    const slept = timeAsleep() - this.#sleptBefore;
    this.#sleptBefore += slept;
    if (slept > SLEPT_MS) for (const track of TRACKS) this.capture.markRestart(track);
  }
}
