import { mkdirSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { type Environment, PRODUCT_NAME } from '../../../shared/brand.ts';

interface Surroundings {
  platform: NodeJS.Platform;
  environment: Environment;
  systemTemp: string;
  createFolder(path: string): void;
}

const PLAIN_PATH = /^[\x21-\x7e]*$/;

/** True when a path holds a character that native programs on Windows stumble over: a blank or anything but ASCII. */
export const pathHasProblematicChars = (path: string): boolean => !PLAIN_PATH.test(path);

/** Chooses a folder for temporary files that native programs can open. */
export function chooseTempDir({ platform, environment, systemTemp, createFolder }: Surroundings): string {
  if (platform !== 'win32' || !pathHasProblematicChars(systemTemp)) return systemTemp;
  const bases = [environment.ProgramData || 'C:\\ProgramData', `${environment.SystemDrive || 'C:'}\\`];
  for (const base of bases) {
    const folder = win32.join(base, PRODUCT_NAME, 'temp');
    try {
      createFolder(folder);
      return folder;
    } catch {}
  }
  return systemTemp;
}

/** A crash can leave such a folder behind, and the next start knows it by its purpose. */
export const TEMP_PURPOSES = [
  ...(['url', 'diarize', 'meeting-reprocess', 'fingerprints', 'reencode', 'audio-merge'] as const),
  ...(['gpu-pack', 'process-upload', 'upload', 'upload-archive', 'upload-engine', 'front-window'] as const),
] as const;

let chosen: string | undefined;

/** Settled by the first call and kept for the life of the process. */
export function getSafeTempDir(): string {
  chosen ??= chooseTempDir({
    platform: process.platform,
    environment: process.env,
    systemTemp: tmpdir(),
    createFolder: (path) => mkdirSync(path, { recursive: true }),
  });
  return chosen;
}

/**
 * Gives `work` a fresh folder that only this user can open, and removes it afterwards.
 * Recordings under guessable names in a shared folder could be read or swapped by others.
 */
export async function withPrivateFolder<Result>(
  purpose: (typeof TEMP_PURPOSES)[number],
  work: (folder: string) => Promise<Result>,
  parent = getSafeTempDir(),
): Promise<Result> {
  const folder = await mkdtemp(join(parent, `orvane-${purpose}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }
}
