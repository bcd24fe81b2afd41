import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';

interface Needs {
  userData: string;
  version: string;
  logger: Logger;
  environment: { removeKeyFromEnvFile(key: string): Promise<unknown> };
}

/**
 * Gives each new version of the application one fresh attempt on the graphics card; otherwise a card that failed once
 * would never be tried again. Answers whether a remembered failure was cleared.
 */
export function resetWhisperGpuFailureOnUpgrade({ userData, version, logger, environment }: Needs): boolean {
  const marker = join(userData, '.whisper-gpu-retry-version');
  const previous = attempt(() => readFileSync(marker, 'utf8').trim(), null);
  if (previous === version) return false;
  try {
    writeFileSync(marker, version);
  } catch (error) {
    logger.debug('The version marker could not be written', { error: String(error) }, 'whisper');
  }
  if (!process.env.WHISPER_GPU_FAILED) return false;
  delete process.env.WHISPER_GPU_FAILED;
  const message = 'Cleared remembered whisper GPU failure for a fresh attempt after upgrade';
  logger.info(message, { from: previous, to: version }, 'whisper');
  // Only this line goes, so that those the user typed by hand survive.
  environment.removeKeyFromEnvFile('WHISPER_GPU_FAILED').catch((error) => {
    logger.error('Failed to persist WHISPER_GPU_FAILED clear to .env', error);
  });
  return true;
}
