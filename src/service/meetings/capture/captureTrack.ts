import { type FileHandle, open } from 'node:fs/promises';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { TrackGap } from '../../../shared/meetings/audioMeta.ts';
import { roundTo } from '../../../shared/roundTo.ts';
import { MEETING_BYTES_PER_SECOND, MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import type { CapturedTrack, CaptureTrackStats } from './records.ts';

/** 20 ms. A smaller shortfall after a restart is the jitter of delivery. */
const MINIMUM_PAD_BYTES = 960;
/** For so long sound that comes early tells of the track's start; later it would tell of its clock's drift. */
const SETTLING_MS = 5000;

/** Of all that comes within it, some is never late by itself. */
const STRETCH_MS = 3000;
const STRETCH_CHUNKS = 10;
/** Less is heard by nobody, and moves no word to another speaker. */
const LEAST_LOSS_MS = 80;
/** A delay that changes more from one stretch to the next is that of a page which is behind, or catches up. */
const STEADY_MS = 40;

const secondsOf = (bytes: number): number => bytes / MEETING_BYTES_PER_SECOND;

export const EMPTY_TRACK_STATS = {
  chunks: 0,
  bytes: 0,
  seconds: 0,
  startedAt: null,
  lastChunkAt: null,
  paddedSeconds: 0,
  gaps: 0,
} as const;

interface TrackNeeds {
  path: string;
  /** Of the recording. */
  openedAt: number;
  firstChunkAt: number;
  /** Writes down the track and its gaps for the next start. The file is made only after this. */
  saveRecord(): Promise<void>;
  /** Hears of the first failure of each run of failures. */
  onFailure(error: unknown): void;
  /** The disk takes sound again. */
  onRecovery(): void;
}

/** The file of one track. All is written to its own place: what a full disk refuses leaves a gap, and the rest keeps its time. */
export class CaptureTrack {
  readonly #needs: TrackNeeds;
  readonly #writes = new SerialQueue();
  readonly #gaps: TrackGap[] = [];
  #file: FileHandle | null = null;
  #waiting: { end: number; chunks: Uint8Array[] } | null = null;
  #isFailing = false;
  #bytes = 0;
  #silentBytes = 0;
  #chunks = 0;
  #lastChunkAt: number | null = null;
  #isRestartPending = false;
  #stretch: { since: number; chunks: number; leastDelay: number } | null = null;
  #delayBefore = 0;
  #startedAt: number;
  #isStartUnsaved = false;

  constructor(needs: TrackNeeds) {
    this.#needs = needs;
    this.#startedAt = needs.firstChunkAt;
  }

  markRestart(): void {
    this.#isRestartPending = true;
  }

  /** Answers the seconds of silence put before it: for a marked restart, or for what was lost on the way. Buffering alone makes no gap. */
  writeReal(chunk: Uint8Array, at: number): number {
    if (at - this.#needs.firstChunkAt <= SETTLING_MS) this.#settleStart(at);
    else this.#saveStart();
    const padded = this.#isRestartPending ? this.#padUpTo(at) : this.#padLoss(at);
    if (padded > 0 || this.#isRestartPending) this.#stretch = null;
    this.#isRestartPending = false;
    this.#chunks++;
    this.#lastChunkAt = at;
    this.#append(chunk);
    return secondsOf(padded);
  }

  writeSynthetic(chunk: Uint8Array): void {
    this.#noteGap(this.#bytes, chunk.byteLength);
    this.#append(chunk);
  }

  close(): Promise<void> {
    this.#saveStart();
    return this.#writes.run(() => this.#file?.close()).catch(this.#needs.onFailure);
  }

  describe(): CapturedTrack {
    const gaps = this.#gaps.map(({ at, seconds }) => ({ at: roundTo(3, at), seconds: roundTo(3, seconds) }));
    return { pcmPath: this.#needs.path, startedAt: this.#startedAt, gaps };
  }

  stats(): Omit<CaptureTrackStats, 'droppedAfterStop'> {
    return {
      chunks: this.#chunks,
      bytes: this.#bytes,
      seconds: roundTo(1, secondsOf(this.#bytes)),
      startedAt: this.#startedAt,
      lastChunkAt: this.#lastChunkAt,
      paddedSeconds: roundTo(1, secondsOf(this.#silentBytes)),
      gaps: this.#gaps.length,
    };
  }

  /** A window holds its first frames back until the start is sure, so they are older than their arrival says. */
  #settleStart(at: number): void {
    const startedAt = Math.max(this.#needs.openedAt, Math.round(at - secondsOf(this.#bytes) * 1000));
    if (startedAt >= this.#startedAt || this.#gaps.length > 0) return;
    this.#startedAt = startedAt;
    this.#isStartUnsaved = true;
  }

  #saveStart(): void {
    if (this.#isStartUnsaved) void this.#writes.run(this.#needs.saveRecord).catch(this.#needs.onFailure);
    this.#isStartUnsaved = false;
  }

  /**
   * A busy computer drops some sound now and then, and all that follows would stand too early. It is only known by a delay
   * that stays, as single chunks and whole seconds are late for other reasons.
   */
  #padLoss(at: number): number {
    const delay = at - this.#startedAt - secondsOf(this.#bytes) * 1000;
    this.#stretch ??= { since: at, chunks: 0, leastDelay: delay };
    const stretch = this.#stretch;
    stretch.leastDelay = Math.min(stretch.leastDelay, delay);
    if (++stretch.chunks < STRETCH_CHUNKS || at - stretch.since < STRETCH_MS) return 0;
    this.#stretch = null;
    const isSteady = Math.abs(stretch.leastDelay - this.#delayBefore) <= STEADY_MS;
    this.#delayBefore = stretch.leastDelay;
    if (!isSteady || stretch.leastDelay < LEAST_LOSS_MS) return 0;
    this.#delayBefore = 0;
    return this.#padUpTo(at - (delay - stretch.leastDelay));
  }

  /** What is skipped in a file reads as zeros. */
  #padUpTo(at: number): number {
    const expected = Math.round(((at - this.#startedAt) / 1000) * MEETING_STREAM_SAMPLE_RATE) * 2;
    const missing = expected - this.#bytes;
    if (missing < MINIMUM_PAD_BYTES) return 0;
    this.#noteGap(this.#bytes, missing);
    this.#bytes = expected;
    return missing;
  }

  #noteGap(position: number, bytes: number): void {
    const at = secondsOf(position);
    const last = this.#gaps.at(-1);
    if (last && Math.abs(last.at + last.seconds - at) < 1e-6) last.seconds += secondsOf(bytes);
    else this.#gaps.push({ at, seconds: secondsOf(bytes) });
    this.#silentBytes += bytes;
  }

  /** A busy computer is behind with its writes, and a crash would take all that waits: it is written at once. */
  #append(chunk: Uint8Array): void {
    const position = this.#bytes;
    this.#bytes += chunk.byteLength;
    if (this.#waiting?.end === position) {
      this.#waiting.chunks.push(chunk);
      this.#waiting.end = this.#bytes;
      return;
    }
    const waiting = { end: this.#bytes, chunks: [chunk] };
    this.#waiting = waiting;
    void this.#writes.run(() => {
      if (this.#waiting === waiting) this.#waiting = null;
      return this.#writeAt(position, Buffer.concat(waiting.chunks));
    });
  }

  async #writeAt(position: number, chunk: Uint8Array): Promise<void> {
    try {
      if (!this.#file) {
        await this.#needs.saveRecord();
        this.#file = await open(this.#needs.path, 'wx', 0o600);
      }
      await this.#file.write(chunk, 0, chunk.byteLength, position);
      // Without the gap on record, a pass would take the silence for the meeting and drop the lines of that time.
      if (!this.#isFailing) return;
      this.#isFailing = false;
      await this.#needs.saveRecord().then(this.#needs.onRecovery, this.#needs.onFailure);
    } catch (error) {
      this.#noteGap(position, chunk.byteLength);
      if (!this.#isFailing) this.#needs.onFailure(error);
      this.#isFailing = true;
    }
  }
}
