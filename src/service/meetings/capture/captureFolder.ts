import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFile } from '../../core/files/replaceFile.ts';
import type { FileOwner } from '../../storage/files/fileOwner.ts';
import type { FileOwners } from '../../storage/files/noteFileOwners.ts';
import { type CapturedTrack, type CapturedTracks, pcmPathsOf } from './records.ts';

/** Beside the archive and not among the temporary files, which a restart of the machine may wipe. */
export const CAPTURE_FOLDER_NAME = 'meeting-captures';

const RECORD_SUFFIX = '.json';

/** Says whose the raw files of one recording are, for the next start if this run doesn't get to archive them. */
export interface CaptureRecord {
  noteId: number | null;
  /** By what its files are called. Records of earlier versions have the number alone. */
  owner?: string | null;
  sessionId: string | null;
  tracks: CapturedTracks;
}

/** Answers whether the raw files are gone. */
export type RecoverRecording = (noteId: number | null, tracks: CapturedTracks) => Promise<boolean>;

/** Where the raw sound of recordings lies until the archive has it. */
export class CaptureFolder {
  readonly path: string;
  readonly #owners: FileOwners;

  constructor(userData: string, owners: FileOwners) {
    this.path = join(userData, CAPTURE_FOLDER_NAME);
    this.#owners = owners;
  }

  async writeRecord(name: string, record: CaptureRecord): Promise<void> {
    await mkdir(this.path, { recursive: true, mode: 0o700 });
    const owner = record.noteId && this.#owners.nameOf(record.noteId);
    await replaceFile(this.#recordPath(name), JSON.stringify({ ...record, owner }), { mode: 0o600 });
  }

  async remove(name: string, tracks: CapturedTracks): Promise<void> {
    await Promise.allSettled(pcmPathsOf(tracks).map((path) => rm(path, { force: true })));
    await Promise.allSettled([rm(this.#recordPath(name), { force: true })]);
  }

  /** The recordings that lie here, oldest first. */
  async recordNames(): Promise<string[]> {
    const files = await readdir(this.path).catch(() => []);
    const records = files.filter((file) => file.endsWith(RECORD_SUFFIX));
    return records.map((file) => basename(file, RECORD_SUFFIX)).sort();
  }

  /**
   * Hands what an earlier run left to the archive. Its record stays for as long as any of its sound does. What belongs to
   * a note of another database waits for that one.
   */
  async recover(name: string, recoverRecording: RecoverRecording): Promise<void> {
    const record: CaptureRecord = JSON.parse(await readFile(this.#recordPath(name), 'utf8'));
    const tracks = {
      system: this.#ifStillHere(record.tracks.system),
      mic: this.#ifStillHere(record.tracks.mic),
    };
    const noteId = this.#ownerOf(record);
    if (noteId === undefined) return;
    const isDone = pcmPathsOf(tracks).length === 0 || (await recoverRecording(noteId, tracks));
    if (isDone) await this.remove(name, tracks);
  }

  #ownerOf({ noteId, owner }: CaptureRecord): FileOwner {
    return noteId ? this.#owners.ownerOf(owner ?? String(noteId)) : null;
  }

  /** The user's data may have been moved since the record was written. */
  #ifStillHere(track: CapturedTrack | null): CapturedTrack | null {
    const pcmPath = track && join(this.path, basename(track.pcmPath));
    return track && pcmPath && existsSync(pcmPath) ? { ...track, pcmPath } : null;
  }

  #recordPath(name: string): string {
    return join(this.path, name + RECORD_SUFFIX);
  }
}
