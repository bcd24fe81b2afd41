import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { SystemAudioSource } from '../systemAudio/captureHelper.ts';
import { msOf } from './echoControl.ts';
import type { MeetingChunk } from './records.ts';

/** A page is loaded again at once, on a busy computer in some seconds. */
export const NEXT_BEGINS_WITHIN_MS = 60_000;

export type WaitingChunk = MeetingChunk & { capturedAt: number };

/** What is heard between two recordings, where one waits for the end of the other. It belongs to the later one. */
export class SoundBetween {
  #waiting: Array<[MeetingTrackKind, WaitingChunk]> | null = null;
  #source: SystemAudioSource | null = null;
  #timer: NodeJS.Timeout | undefined;

  /** From now on all sound waits for the next recording, and this source runs on for it. */
  open(source: SystemAudioSource | null): void {
    this.#waiting = [];
    this.#source = source;
    this.#timer = setTimeout(() => this.end(), NEXT_BEGINS_WITHIN_MS);
  }

  /** When the first of it was heard, by the wall clock. */
  get since(): number | null {
    return this.#waiting?.[0]?.[1].capturedAt ?? null;
  }

  /** False where nothing is waited for: the sound is that of the running recording. */
  keep(track: MeetingTrackKind, chunk: MeetingChunk): boolean {
    const { capturedAt = Date.now() - msOf(chunk.bytes.byteLength) } = chunk;
    this.#waiting?.push([track, { ...chunk, capturedAt }]);
    return this.#waiting !== null;
  }

  /** For the next recording, which by now has a source of its own, or the same. */
  take(source: SystemAudioSource | null = null): Array<[MeetingTrackKind, WaitingChunk]> {
    const waiting = this.#waiting ?? [];
    if (this.#source !== source) void this.#source?.stop();
    clearTimeout(this.#timer);
    this.#waiting = null;
    this.#source = null;
    return waiting;
  }

  /** No recording follows after all. */
  end(): void {
    this.take();
  }
}
