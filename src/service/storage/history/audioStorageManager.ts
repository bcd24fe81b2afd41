import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import { turnTaker } from '../../core/inTurns.ts';
import type { SetAside } from '../files/setAsideChannels.ts';
import type { DictationHistory } from './dictationHistory.ts';

const DAY = 86_400_000;
const SCOPE = 'audio-storage';

/** Of the dictation that it belongs to, `recordingNameOf`. Early versions named a file by that alone. */
const recordingIn = (file: string): string | undefined =>
  /^(?:Orvane-)?(?:\d{4}(?:-\d\d){5}-)?(.+)\.webm$/.exec(file)?.[1];

const isRecording = (name: string): boolean => name.endsWith('.webm');
/** A crash can leave a part of a recording behind. */
const isRecordingOrPart = (name: string): boolean => isRecording(name) || name.endsWith('.webm.tmp');

/** Named by the local time of the dictation, so that a user finds it in the folder. */
function audioFileName(recording: string, timestamp: string | null): string {
  const time = parseDbTimestamp(timestamp);
  if (!time) return `Orvane-${recording}.webm`;
  const rest = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes(), time.getSeconds()];
  const digits = rest.map((part) => String(part).padStart(2, '0'));
  return `Orvane-${[time.getFullYear(), ...digits, recording].join('-')}.webm`;
}

interface AudioStorageNeeds {
  userData: string;
  database: { history: DictationHistory };
  logger: Logger;
}

/** The recordings of dictations: one file each. No operation throws. */
export class AudioStorageManager implements SetAside {
  readonly folder: string;
  readonly #history: DictationHistory;
  readonly #logger: Logger;

  constructor({ userData, database, logger }: AudioStorageNeeds) {
    this.folder = join(userData, 'audio');
    this.#history = database.history;
    this.#logger = logger;
    this.#attempt('Failed to create audio directory', undefined, () => {
      mkdirSync(this.folder, { recursive: true });
    });
  }

  /** Answers once the recording is on the disk, whole. */
  async saveAudio(
    id: number,
    audio: Uint8Array,
    timestamp: string | null,
  ): Promise<IpcResult & { path?: string }> {
    try {
      const recording = this.#history.recordingNameOf(id);
      if (recording === null) return { success: false };
      const file = audioFileName(recording, timestamp);
      const path = join(this.folder, file);
      await replaceFile(path, audio);
      this.#logger.debug('Audio saved', { id, file, bytes: audio.length }, SCOPE);
      return { success: true, path };
    } catch (error) {
      this.#logger.error('Failed to save audio', error);
      return { success: false };
    }
  }

  getAudioPath(id: number): string | null {
    try {
      const recording = this.#history.recordingNameOf(id);
      const file = readdirSync(this.folder).find((name) => recordingIn(name) === recording);
      return file === undefined || recording === null ? null : join(this.folder, file);
    } catch {
      return null;
    }
  }

  async getAudioBuffer(id: number): Promise<Uint8Array | null> {
    const path = this.getAudioPath(id);
    if (path === null) return null;
    try {
      return await readFile(path);
    } catch (error) {
      this.#logger.error('Failed to read audio', error);
      return null;
    }
  }

  /** Succeeds also where there is nothing to delete. */
  deleteAudio(id: number): IpcResult {
    return this.#attempt<IpcResult>('Failed to delete audio', { success: false }, () => {
      const recording = this.#history.recordingNameOf(id);
      return recording === null ? { success: true } : this.deleteRecordings([recording]);
    });
  }

  /** For dictations whose rows are gone. */
  deleteRecordings(recordings: readonly string[]): IpcResult {
    return this.#attempt<IpcResult>('Failed to delete audio', { success: false }, () => {
      const unwanted = new Set<string | undefined>(recordings);
      const files = readdirSync(this.folder).filter((name) => unwanted.has(recordingIn(name)));
      return { success: this.#remove(files) };
    });
  }

  /**
   * Goes by the time of the file, not by its name, and leaves what may still be heard. Other work gets its turn between
   * the files.
   */
  async cleanupExpiredAudio(
    days: number,
    history?: Pick<DictationHistory, 'clearAudioFlags'>,
  ): Promise<{ deleted: number; kept: number }> {
    const cutoff = Date.now() - days * DAY;
    const endStep = turnTaker();
    const deleted: string[] = [];
    let kept = 0;
    try {
      const mayGo = this.#dispensableOnes();
      for (const name of readdirSync(this.folder).filter(isRecordingOrPart).filter(mayGo)) {
        const path = join(this.folder, name);
        this.#attempt(`Failed to process audio file during cleanup: ${name}`, undefined, () => {
          if (statSync(path).mtimeMs >= cutoff) {
            kept++;
          } else {
            rmSync(path);
            deleted.push(recordingIn(name) ?? '');
          }
        });
        await endStep();
      }
      if (deleted.length > 0) history?.clearAudioFlags(deleted);
    } catch (error) {
      this.#logger.error('Audio cleanup failed', error);
      return { deleted: 0, kept: 0 };
    }
    const figures = { deleted: deleted.length, kept };
    const log = deleted.length > 0 ? 'info' : 'debug';
    this.#logger[log]('Audio cleanup complete', { ...figures, retentionDays: days }, SCOPE);
    return figures;
  }

  /** Answers how many there were. */
  deleteAllAudio(): { deleted: number } {
    return this.#attempt('Failed to delete all audio', { deleted: 0 }, () => {
      const files = readdirSync(this.folder).filter(isRecordingOrPart);
      this.#remove(files);
      return { deleted: files.length };
    });
  }

  /** The user may have put files of his own there. */
  countOthers(): number {
    return this.#attempt('Failed to count recordings', 0, () => {
      const ours = readdirSync(this.folder).filter((name) => name.startsWith('Orvane-') && isRecording(name));
      return ours.filter((name) => this.#isOthers(name)).length;
    });
  }

  /** Of all recordings, or of those that go when they are kept for so many days. */
  getStorageUsage(days = 0): { fileCount: number; totalBytes: number } {
    return this.#attempt('Failed to get storage usage', { fileCount: 0, totalBytes: 0 }, () => {
      const cutoff = days > 0 ? Date.now() - days * DAY : Number.POSITIVE_INFINITY;
      const files = readdirSync(this.folder)
        .filter(isRecording)
        .filter(days > 0 ? this.#dispensableOnes() : () => true)
        .map((name) => statSync(join(this.folder, name)))
        .filter(({ mtimeMs }) => mtimeMs < cutoff);
      return { fileCount: files.length, totalBytes: files.reduce((sum, { size }) => sum + size, 0) };
    });
  }

  countUnheard(): number {
    return this.#attempt(
      'Failed to count recordings',
      0,
      () => readdirSync(this.folder).filter(isRecording).filter(this.#unheardOnes()).length,
    );
  }

  #unheardOnes(): (name: string) => boolean {
    const unheard = new Set<string | undefined>(this.#history.unheardRecordings());
    return (name) => unheard.has(recordingIn(name));
  }

  /** The words of the others stand nowhere else, or in a database that may come back. */
  #dispensableOnes(): (name: string) => boolean {
    const isUnheard = this.#unheardOnes();
    return (name) => !isUnheard(name) && !this.#isOthers(name);
  }

  #isOthers(name: string): boolean {
    const recording = recordingIn(name);
    return recording !== undefined && this.#history.ownerOfRecording(recording) === undefined;
  }

  /** Whether all are gone. One file that resists does not keep the others. */
  #remove(files: readonly string[]): boolean {
    const resisting = files.filter(
      (name) =>
        !this.#attempt('Failed to delete audio', false, () => {
          rmSync(join(this.folder, name), { force: true });
          this.#logger.debug('Audio deleted', { name }, SCOPE);
          return true;
        }),
    );
    return resisting.length === 0;
  }

  #attempt<Answer>(sentence: string, otherwise: Answer, act: () => Answer): Answer {
    try {
      return act();
    } catch (error) {
      this.#logger.error(sentence, error);
      return otherwise;
    }
  }
}
