import { mkdirSync, readdirSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../../../shared/logger.ts';
import { parseDbTimestamp, toDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import type { DictationArchive } from './dictationArchive.ts';
import type { DictationHistory } from './dictationHistory.ts';

const ENDING = '.webm';
const LATEST_ROWS = 100;

interface RecordingSafeNeeds {
  userData: string;
  history: Pick<DictationHistory, 'getTranscriptions'>;
  archive: Pick<DictationArchive, 'saveTranscription' | 'saveTranscriptionAudio'>;
  logger: Logger;
}

/** Keeps each recording from its end until its dictation is in the history, and brings back what a crash left. */
export class RecordingSafe {
  readonly #needs: RecordingSafeNeeds;
  readonly #folder: string;
  /** Recordings that nobody works on any more; at first those of an earlier run. */
  #abandoned: readonly string[];

  constructor(needs: RecordingSafeNeeds) {
    this.#needs = needs;
    this.#folder = join(needs.userData, 'unfinished-recordings');
    mkdirSync(this.#folder, { recursive: true });
    this.#abandoned = this.#list();
  }

  /** A recording is known by the moment it began, as its row in the history is. */
  async keepRecording(startedAt: string, audio: Uint8Array): Promise<void> {
    await replaceFile(this.#path(startedAt), audio);
  }

  releaseRecording(startedAt: string): void {
    rm(this.#path(startedAt), { force: true }).catch((error) =>
      this.#needs.logger.error('Could not let go of a recording', error),
    );
  }

  /** The page that was at work is gone. */
  async recoverFromLostPage(): Promise<void> {
    this.#abandoned = this.#list();
    await this.recover();
  }

  /** Puts what was not finished into the history, from where the user can try again. */
  async recover(): Promise<void> {
    const { logger } = this.#needs;
    for (const file of this.#abandoned) {
      const path = join(this.#folder, file);
      try {
        await this.#bringBack(Number.parseInt(file, 10), await readFile(path));
        await rm(path);
      } catch (error) {
        logger.error('Could not bring back a recording', { file }, error);
      }
    }
  }

  #list(): string[] {
    return readdirSync(this.#folder).filter((file) => file.endsWith(ENDING));
  }

  async #bringBack(startedAtMs: number, audio: Uint8Array): Promise<void> {
    const { history, archive, logger } = this.#needs;
    const startedAt = new Date(startedAtMs).toISOString();
    const rows = history.getTranscriptions(LATEST_ROWS, { includeDiscarded: true });
    // Its row is stored first, so it may be there without the recording.
    const row = rows.find(({ timestamp }) => timestamp === toDbTimestamp(startedAt));
    if (row?.has_audio) return;
    const { id } =
      row ??
      archive.saveTranscription('', null, {
        status: 'failed',
        errorMessage: 'Interrupted before it was transcribed',
        analyticsOccurredAt: startedAt,
      });
    await archive.saveTranscriptionAudio(id, audio);
    logger.info('Brought back a recording', { id, startedAt }, 'audio');
  }

  #path(startedAt: string): string {
    const instant = parseDbTimestamp(startedAt);
    if (!instant) throw new Error('A recording needs the moment it began');
    return join(this.#folder, `${instant.getTime()}${ENDING}`);
  }
}
