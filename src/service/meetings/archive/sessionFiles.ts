import { copyFileSync, mkdirSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { copyFile, link, open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { sessionFolder } from './metaFile.ts';

const SESSIONS_OF_ONE_MILLISECOND = 1000;

export interface ClaimedSession {
  id: string;
  dir: string;
}

export const sessionIdAt = (startedAt: number | null): string =>
  String(Math.max(0, Math.round(startedAt ?? 0)));

/** Never takes a folder that exists, so two recordings of one note cannot write over each other. */
export function claimSession(noteDir: string, startedAt: number | null): ClaimedSession {
  mkdirSync(join(noteDir, 'sessions'), { recursive: true, mode: 0o700 });
  for (let suffix = 0; suffix < SESSIONS_OF_ONE_MILLISECOND; suffix++) {
    const id = sessionIdAt(startedAt) + (suffix > 0 ? `-${suffix}` : '');
    const dir = sessionFolder(noteDir, id);
    try {
      mkdirSync(dir);
      return { id, dir };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw new Error(`No free session directory for note ${basename(noteDir)}`);
}

/** The folders above it go only when they are empty: another recording of the note may be on its way in. */
export function releaseSession({ dir }: ClaimedSession): void {
  rmSync(dir, { recursive: true, force: true });
  for (const parent of [dirname(dir), dirname(dirname(dir))]) attempt(() => rmdirSync(parent), undefined);
}

const hiddenBeside = (path: string) => join(dirname(path), `.${basename(path)}.partial`);

/** Gives a file a second place, also on another file system. A link needs no room on a full disk. */
export async function duplicateFile(source: string, target: string): Promise<void> {
  try {
    await link(source, target);
  } catch {
    await copyFile(source, hiddenBeside(target));
    await publishFile(hiddenBeside(target), target);
  }
}

/** Gives a finished file its name once it has reached the disk: its source is deleted next. */
export async function publishFile(partial: string, target: string): Promise<void> {
  const file = await open(partial, 'r+');
  await file.sync().finally(() => file.close());
  await rename(partial, target);
}

/** The temporary folder often lies on another file system, where a rename does not reach. */
export function moveFileSync(source: string, target: string): void {
  try {
    renameSync(source, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    copyFileSync(source, hiddenBeside(target));
    renameSync(hiddenBeside(target), target);
    rmSync(source);
  }
}

export const removeQuietly = (path: string): Promise<void> =>
  rm(path, { force: true }).catch(() => undefined);
