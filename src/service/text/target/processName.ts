import { readFile } from 'node:fs/promises';

/** Empty for one that has ended. */
export const processName = async (pid: string): Promise<string> =>
  (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '')).trim();
