/*
 * Turns a downloaded model archive into a ready model folder. The archive is unpacked into a
 * staging folder, the model is found and checked there, and only then does it take the place of an
 * earlier one. A failed attempt is repeated once from the same archive, which is deleted after
 * success and after the last failure alike.
 */
import { access, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../../../shared/logger.ts';
import { getRequiredModelFiles } from '../../../shared/speech/parakeetModelInfo.ts';
import { DownloadError } from '../../core/network/downloads/downloadError.ts';
import { extractArchive } from '../../core/network/downloads/extractArchive.ts';

interface Installation {
  model: string;
  archive: string;
  modelsFolder: string;
  /** The archive's own name for the model's folder. */
  extractDir: string;
  logger: Logger;
}

const ATTEMPTS = 2;

/**
 * Each file gives an empty list when it is there and its own name when not, so the flattened
 * result is empty for a complete model.
 */
async function missingFiles(folder: string, model: string): Promise<string[]> {
  const isThere = (file: string) =>
    access(join(folder, file)).then(
      () => [],
      () => [file],
    );
  return (await Promise.all(getRequiredModelFiles(model).map(isThere))).flat();
}

/** Unpacks a model's archive into its folder, which is complete or not touched. */
export async function installModel(installation: Installation): Promise<void> {
  const { model, archive, logger } = installation;
  // Has no end condition, because each pass returns, throws or goes on: attempt 1 may continue,
  // attempt 2 may not.
  for (let attempt = 1; ; attempt++) {
    try {
      await unpack(installation);
      logger.info('Parakeet model extracted', { model });
      return await rm(archive, { force: true });
    } catch (failure) {
      const { message } = failure as Error;
      logger.warn('Model extraction failed', { model, attempt, message });
      if (attempt < ATTEMPTS) continue;
      // It is the likeliest cause, so the next request fetches it anew.
      await rm(archive, { force: true });
      throw new DownloadError(`Model installation failed: ${message}`, { code: 'EXTRACTION_FAILED' });
    }
  }
}

async function unpack({ model, archive, modelsFolder, extractDir, logger }: Installation): Promise<void> {
  // Lies within the models folder, so that the rename below stays on one file system and moves the
  // model in one step.
  const staging = join(modelsFolder, `temp-extract-${model}`);
  try {
    await extractArchive(archive, staging, logger);
    const unpacked = join(staging, await findModelFolder(staging, model, extractDir));
    const missing = await missingFiles(unpacked, model);
    if (missing.length > 0) {
      throw new Error(`Extracted model is missing required files: ${missing.join(', ')}`);
    }
    const destination = join(modelsFolder, model);
    // A rename can't replace a folder that has files in it. The old model goes only now, when the
    // new one has passed the check.
    await rm(destination, { recursive: true, force: true });
    await rename(unpacked, destination);
  } finally {
    // A failed clean-up is ignored, as it would otherwise hide the real outcome of the unpacking.
    await rm(staging, { recursive: true, force: true }).catch(() => undefined);
  }
}

async function findModelFolder(staging: string, model: string, expected: string): Promise<string> {
  const found = await readdir(staging);
  // The expected name is taken without a look inside, since unpack checks its files anyway. Other
  // names must prove themselves by holding every required file.
  if (found.includes(expected)) return expected;
  for (const name of found) {
    if ((await missingFiles(join(staging, name), model)).length === 0) return name;
  }
  throw new Error(
    `Could not find model directory in extracted archive. Expected "${expected}", found: [${found.join(', ')}]`,
  );
}
