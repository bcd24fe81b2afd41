import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { CaptureFolder } from './captureFolder.ts';
import { CaptureTrack, EMPTY_TRACK_STATS } from './captureTrack.ts';
import { divideTracks, type LaterPart } from './divideTracks.ts';
import { type CapturedTrack, type CapturedTracks, type CaptureStats, pcmPathsOf } from './records.ts';

export interface CaptureOptions {
  folder: CaptureFolder;
  noteId?: number | null;
  sessionId?: string | null;
  source?: string | null;
  /** "none": the microphone's track alone is a complete recording. */
  systemAudio?: 'expected' | 'none';
  /** Who writes down what is said. */
  transcribedBy?: string;
  now?: () => number;
  /** Epoch milliseconds of what was heard before it opened and will be written first. */
  soundSince?: number | undefined;
  onWriteFailure?(track: MeetingTrackKind, error: unknown): void;
  onWriteRecovery?(track: MeetingTrackKind): void;
}

const FILE_PREFIX = { system: 'orvane-diarize-raw-', mic: 'orvane-diarize-raw-mic-' } as const;

async function forgetIfGone(folder: CaptureFolder, name: string, tracks: CapturedTracks): Promise<void> {
  if (!pcmPathsOf(tracks).some((path) => existsSync(path))) await folder.remove(name, tracks);
}

/** The untouched sound of one recording, a file for each track. A chunk that comes after its end is refused. */
export class MeetingCaptureSession {
  readonly #options: CaptureOptions;
  readonly #now: () => number;
  readonly #openedAt: number;
  readonly #name: string;
  readonly #recordWrites = new SerialQueue();
  readonly #tracks: Partial<Record<MeetingTrackKind, CaptureTrack>> = {};
  readonly #droppedAfterStop = { system: 0, mic: 0 };
  #state: CaptureStats['state'] = 'open';
  /** Until it is known. A recording that breaks off lacks at least its last words. */
  #isTextWhole = false;
  #callEndedAt: number | null = null;

  constructor(options: CaptureOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#openedAt = options.soundSince ?? this.#now();
    this.#name = `${this.#openedAt}-${randomBytes(4).toString('hex')}`;
  }

  isOpen(): boolean {
    return this.#state === 'open';
  }

  write(
    kind: MeetingTrackKind,
    chunk: Uint8Array,
    { synthetic = false } = {},
  ): { written: boolean; paddedSeconds: number } {
    if (!this.isOpen()) {
      this.#droppedAfterStop[kind]++;
      return { written: false, paddedSeconds: 0 };
    }
    const at = this.#now();
    const track = this.#tracks[kind] ?? this.#openTrack(kind, at);
    const gapsBefore = track.stats().gaps;
    let paddedSeconds = 0;
    if (synthetic) track.writeSynthetic(chunk);
    else paddedSeconds = track.writeReal(chunk, at);
    if (paddedSeconds > 0 || track.stats().gaps > gapsBefore) {
      this.#saveRecord().catch((error) => this.#options.onWriteFailure?.(kind, error));
    }
    return { written: true, paddedSeconds };
  }

  /** The track's next real chunk goes to its place on the wall clock. */
  markRestart(kind: MeetingTrackKind): boolean {
    const track = this.isOpen() ? this.#tracks[kind] : undefined;
    track?.markRestart();
    return track !== undefined;
  }

  /** From here on the files are the caller's. */
  async finish({
    isTextWhole = false,
    callEndedAt = null,
  }: {
    isTextWhole?: boolean;
    callEndedAt?: number | null;
  } = {}): Promise<{ archiveTracks: CapturedTracks; stats: CaptureStats }> {
    if (!this.isOpen()) return { archiveTracks: { system: null, mic: null }, stats: this.stats() };
    this.#isTextWhole = isTextWhole;
    this.#callEndedAt = callEndedAt;
    await this.#close('finished');
    return { archiveTracks: this.#describe(), stats: this.stats() };
  }

  /** Leaves a part of it to another note. To be called with what `finish` has answered. */
  async divide(
    tracks: CapturedTracks,
    { noteId, ...part }: LaterPart & { noteId: number },
  ): Promise<{ earlier: CapturedTracks; later: CapturedTracks; forgetLater(): Promise<void> }> {
    const { folder, sessionId = null } = this.#options;
    const name = `${this.#name}-next`;
    const divided = await divideTracks(tracks, part, (later) =>
      folder.writeRecord(name, { noteId, sessionId, tracks: later }),
    );
    return { ...divided, forgetLater: () => forgetIfGone(folder, name, divided.later) };
  }

  async discard(): Promise<void> {
    if (!this.isOpen()) return;
    await this.#close('discarded');
    await this.#options.folder.remove(this.#name, this.#describe());
  }

  /** Once the archive has its sound, or has found none. Else the next start looks for it. */
  async forget(): Promise<void> {
    await forgetIfGone(this.#options.folder, this.#name, this.#describe());
  }

  stats(): CaptureStats {
    const { noteId = null, sessionId = null, source = null } = this.#options;
    const of = (kind: MeetingTrackKind) => ({
      ...(this.#tracks[kind]?.stats() ?? EMPTY_TRACK_STATS),
      droppedAfterStop: this.#droppedAfterStop[kind],
    });
    return { noteId, sessionId, source, state: this.#state, system: of('system'), mic: of('mic') };
  }

  #openTrack(kind: MeetingTrackKind, firstChunkAt: number): CaptureTrack {
    const track = new CaptureTrack({
      path: join(this.#options.folder.path, `${FILE_PREFIX[kind]}${this.#name}.pcm`),
      openedAt: this.#openedAt,
      firstChunkAt,
      saveRecord: () => this.#saveRecord(),
      onFailure: (error) => this.#options.onWriteFailure?.(kind, error),
      onRecovery: () => this.#options.onWriteRecovery?.(kind),
    });
    this.#tracks[kind] = track;
    return track;
  }

  #describe(): CapturedTracks {
    const { transcribedBy: by, systemAudio } = this.#options;
    const describe = (kind: MeetingTrackKind): CapturedTrack | null => {
      const track = this.#tracks[kind]?.describe();
      const callEndedAt = this.#callEndedAt ?? undefined;
      return track
        ? { ...track, callEndedAt, ...(by && { text: { by, isWhole: this.#isTextWhole } }) }
        : null;
    };
    const mic = describe('mic');
    if (mic && systemAudio === 'none') mic.systemAudio = 'none';
    return { system: describe('system'), mic };
  }

  #saveRecord(): Promise<void> {
    const { folder, noteId = null, sessionId = null } = this.#options;
    return this.#recordWrites.run(() =>
      folder.writeRecord(this.#name, { noteId, sessionId, tracks: this.#describe() }),
    );
  }

  async #close(state: CaptureStats['state']): Promise<void> {
    this.#state = state;
    await Promise.all(Object.values(this.#tracks).map((track) => track.close()));
    await this.#recordWrites.idle();
  }
}
