/*
 * Counts how the passes of a batch ended and estimates the time the rest will need. A note moves
 * from waiting to current when it starts, then either back to waiting when it is deferred or into
 * the batch counts when it finishes. Finished passes also supply the measured pace that replaces
 * the default in the next snapshot.
 */
import type { ReprocessQueueStatus } from '../../../shared/bridge/postMeetingRecords.ts';

/** Two minutes for an hour of audio, until a pass has shown this machine's pace. */
export const DEFAULT_SECONDS_PER_AUDIO_SECOND = 120 / 3600;

export type PassOutcome = 'done' | 'skipped' | 'failed';

const emptyBatch = () => ({ done: 0, skipped: 0, failed: 0, measuredAudioSeconds: 0, measuredMs: 0 });

/** How far the queue has come since it last stood idle, and how long the rest will take. */
export class QueueStatus {
  readonly #now: () => number;
  /** Each note's seconds of audio. */
  readonly #waiting = new Map<number, number>();
  #current: { noteId: number; audioSeconds: number; startedAt: number } | null = null;
  #batch = emptyBatch();

  constructor(now = Date.now) {
    this.#now = now;
  }

  queued(noteId: number, audioSeconds: number): void {
    // Has to come before the note is added, since afterwards the waiting map is not empty and the
    // old counts and pace would run on into the new batch.
    if (!this.#current && this.#waiting.size === 0) this.#batch = emptyBatch();
    // A length that is NaN or below zero becomes 0, so it cannot spoil the sums in the snapshot.
    this.#waiting.set(noteId, Math.max(0, audioSeconds || 0));
  }

  started(noteId: number): void {
    this.#current = { noteId, audioSeconds: this.#waiting.get(noteId) ?? 0, startedAt: this.#now() };
    this.#waiting.delete(noteId);
  }

  deferred(noteId: number): void {
    if (this.#current?.noteId !== noteId) return;
    this.#waiting.set(noteId, this.#current.audioSeconds);
    this.#current = null;
  }

  cancelled(noteId: number): void {
    this.#waiting.delete(noteId);
  }

  /** A skipped pass ends within a second and says nothing about the pace. */
  finished(noteId: number, outcome: PassOutcome): void {
    const current = this.#current;
    this.#batch[outcome]++;
    // A note that is passed over without a start still has its waiting entry, which goes here. For
    // the current note that entry stays, because it belongs to a request that came during the
    // pass.
    if (current?.noteId !== noteId) {
      this.#waiting.delete(noteId);
      return;
    }
    this.#current = null;
    if (outcome !== 'done' || current.audioSeconds === 0) return;
    this.#batch.measuredAudioSeconds += current.audioSeconds;
    this.#batch.measuredMs += Math.max(0, this.#now() - current.startedAt);
  }

  snapshot(titleOf: (noteId: number) => string | null = () => null): ReprocessQueueStatus {
    const { done, skipped, failed, measuredAudioSeconds, measuredMs } = this.#batch;
    const current = this.#current;
    const measured = measuredAudioSeconds > 0;
    // A pass of 60 seconds over 300 seconds of audio gives 0.2, which is 720 seconds for an hour
    // of audio.
    const rate = measured ? measuredMs / 1000 / measuredAudioSeconds : DEFAULT_SECONDS_PER_AUDIO_SECOND;
    const waitingAudio = [...this.#waiting.values()].reduce((sum, seconds) => sum + seconds, 0);
    // Falls below zero once a pass takes longer than estimated; the sum below then counts it as 0,
    // so it does not eat into the time of the waiting notes.
    const running = current ? current.audioSeconds * rate - (this.#now() - current.startedAt) / 1000 : 0;
    return {
      queued: this.#waiting.size,
      current: current && {
        noteId: current.noteId,
        audioSeconds: Math.round(current.audioSeconds),
        startedAt: new Date(current.startedAt).toISOString(),
        title: titleOf(current.noteId),
      },
      done,
      skipped,
      failed,
      total: done + skipped + failed + this.#waiting.size + (current ? 1 : 0),
      audioSecondsLeft: Math.round(waitingAudio + (current?.audioSeconds ?? 0)),
      etaSeconds: Math.round(waitingAudio * rate + Math.max(0, running)),
      secondsPerAudioHour: Math.round(rate * 3600),
      measured,
    };
  }
}
