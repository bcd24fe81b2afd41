import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** What older versions kept: no stale credential stays on the disk. */
const RETIRED_FILES = [
  'auth-token.bin',
  'account-scope-binding.json',
  '.linux-system-audio-restore-token.json',
];

export async function removeRetiredFiles(userData: string): Promise<void> {
  await Promise.allSettled(RETIRED_FILES.map((file) => rm(join(userData, file), { force: true })));
}
