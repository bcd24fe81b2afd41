import { existsSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Real models and recorded speech are too large for this repository. `ORVANE_TEST_MATERIAL` names a folder that has them:
 * `models/`, laid out as the application's cache (to be copied, never written to), and `speech/` with its words. Where it
 * is missing, what needs them is skipped.
 */
const folderOf = (name: string): string | null => {
  const folder = join(process.env.ORVANE_TEST_MATERIAL ?? '', name);
  return process.env.ORVANE_TEST_MATERIAL && existsSync(folder) ? folder : null;
};

export const realModels = folderOf('models');
export const realSpeech = folderOf('speech');
