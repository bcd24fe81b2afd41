import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import type { DictationArchive } from './dictationArchive.ts';
import type { DictationHistory } from './dictationHistory.ts';

/** The moment at which the recording began, and the number of the segment. */
const FILE_NAME = /^(\d+)(?:-\d+)?\.webm$/;
/** Stands beside pieces that the history has had, and names their recording there. */
const STORED = '.stored';

interface RecordingSafeNeeds {
  userData: string;
  history: Pick<DictationHistory, 'findTranscriptionOf' | 'ownerOfRecording'>;
  archive: Pick<DictationArchive, 'saveTranscription' | 'saveTranscriptionAudio' | 'onAudioStored'>;
  /** Makes one recording of what several microphones have heard, one after the other. */
  joinSegments(segments: Uint8Array[]): Promise<Uint8Array>;
  logger: Logger;
}

/** A recording is known by the moment it began, as its row in the history is. */
function momentOf(startedAt: string): number {
  const instant = parseDbTimestamp(startedAt);
  if (!instant) throw new Error('A recording needs the moment it began');
  return instant.getTime();
}

/** Keeps each recording as it grows, until its dictation is in the history, and brings back what a crash left. */
export class RecordingSafe {
  readonly #needs: RecordingSafeNeeds;
  readonly #folder: string;
  readonly #recoveries = new SerialQueue();

  constructor(needs: RecordingSafeNeeds) {
    this.#needs = needs;
    this.#folder = join(needs.userData, 'unfinished-recordings');
    mkdirSync(this.#folder, { recursive: true });
    needs.archive.onAudioStored = (startedAt, recording) => this.#noteStored(momentOf(startedAt), recording);
  }

  /** A piece is a few kilobytes. Written at once, it is the system's before anything can end this process. */
  keepRecording(startedAt: string, segment: number, piece: Uint8Array): void {
    if (!Number.isSafeInteger(segment) || segment < 0) throw new Error('A segment needs its number');
    appendFileSync(join(this.#folder, `${momentOf(startedAt)}-${segment}.webm`), piece, { mode: 0o600 });
  }

  releaseRecording(startedAt: string): void {
    this.#remove(momentOf(startedAt));
  }

  /**
   * For a moment at which no page records: puts what was not finished into the history, from where the user can try
   * again.
   */
  recover(): Promise<void> {
    const abandoned = new Set(this.#list().map(({ moment }) => moment));
    return this.#recoveries.run(async () => {
      for (const moment of abandoned) {
        await this.#settle(moment).catch((error) =>
          this.#needs.logger.error('Could not bring back a recording', { moment }, error),
        );
      }
    });
  }

  #list(): Array<{ moment: number; path: string }> {
    // An erase takes the folder along
    const files = attempt(() => readdirSync(this.#folder), []);
    return files
      .filter((file) => FILE_NAME.test(file))
      .sort((first, second) => first.length - second.length || (first < second ? -1 : 1))
      .map((file) => ({ moment: Number.parseInt(file, 10), path: join(this.#folder, file) }));
  }

  /** Pieces that could not be joined stay for the next start. The user may delete their dictation before that. */
  #noteStored(moment: number, recording: string): void {
    if (this.#pathsOf(moment).length > 0)
      attempt(() => writeFileSync(join(this.#folder, moment + STORED), recording), undefined);
  }

  /** A dictation that this database has never had is not one that the user has deleted: its own may come back. */
  #isOthers(moment: number): boolean {
    const recording = attempt(() => readFileSync(join(this.#folder, moment + STORED), 'utf8'), '');
    return recording !== '' && this.#needs.history.ownerOfRecording(recording) === undefined;
  }

  #pathsOf(moment: number): string[] {
    return this.#list().flatMap((file) => (file.moment === moment ? [file.path] : []));
  }

  #remove(moment: number): void {
    try {
      for (const path of [...this.#pathsOf(moment), join(this.#folder, moment + STORED)])
        rmSync(path, { force: true });
    } catch (error) {
      this.#needs.logger.error('Could not let go of a recording', error);
    }
  }

  async #settle(moment: number): Promise<void> {
    if (this.#isOthers(moment)) return;
    await this.#bringBack(moment);
    this.#remove(moment);
  }

  async #bringBack(moment: number): Promise<void> {
    const { history, archive, logger } = this.#needs;
    const audio = await this.#read(moment);
    const startedAt = new Date(moment).toISOString();
    // Its row is stored first, so it may be there without the recording.
    const row = history.findTranscriptionOf(toDbTimestamp(startedAt));
    if (!row && existsSync(join(this.#folder, moment + STORED))) return;
    // Several pieces are there still when they could not be joined, and the row has only one of them
    if (!audio || (row?.has_audio && this.#pathsOf(moment).length < 2)) return;
    const { id } =
      row ??
      archive.saveTranscription('', null, {
        status: 'failed',
        errorMessage: 'Interrupted before it was transcribed',
        errorCode: 'INTERRUPTED',
        analyticsOccurredAt: startedAt,
      });
    const { success } = await archive.saveTranscriptionAudio(id, audio);
    // On a full disk the pieces are all there is of it: they stay for the next attempt.
    if (!success) throw new Error('The recording could not be stored');
    logger.info('Brought back a recording', { id, startedAt }, 'audio');
  }

  /** Segments that cannot be joined leave the longest of them. */
  async #read(moment: number): Promise<Uint8Array | undefined> {
    const segments = await Promise.all(this.#pathsOf(moment).map((path) => readFile(path)));
    if (segments.length < 2) return segments[0];
    return this.#needs.joinSegments(segments).catch((error) => {
      this.#needs.logger.warn('Could not join a recording', { error: String(error) }, 'audio');
      return segments.toSorted((first, second) => second.length - first.length)[0];
    });
  }
}
