import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getSafeTempDir, TEMP_PURPOSES } from './safeTempDir.ts';

const DAY_MS = 86_400_000;

/** A draft is a file, not a folder. */
const PURPOSES = [...TEMP_PURPOSES, 'voice-draft'];

/** Removes what a crash left in the temporary folder more than a day ago. Never fails. */
export async function sweepStaleTempArtifacts(folder = getSafeTempDir(), maxAgeMs = DAY_MS): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((entry) =>
    PURPOSES.some((purpose) => entry.startsWith(`orvane-${purpose}-`)),
  )) {
    const path = join(folder, name);
    await lstat(path)
      .then(({ mtimeMs }) => (mtimeMs < Date.now() - maxAgeMs ? rm(path, { recursive: true }) : undefined))
      .catch(() => undefined);
  }
}
