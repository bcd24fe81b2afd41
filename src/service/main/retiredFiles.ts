import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** What older versions kept: no stale credential stays on the disk. */
const RETIRED_ACCOUNT_FILENAMES = ['auth-token.bin', 'account-scope-binding.json'];
const LINUX_RESTORE_TOKEN_FILENAME = '.linux-system-audio-restore-token.json';

export async function removeRetiredFiles(userData: string): Promise<void> {
  const files = [...RETIRED_ACCOUNT_FILENAMES, LINUX_RESTORE_TOKEN_FILENAME];
  await Promise.allSettled(files.map((file) => rm(join(userData, file), { force: true })));
}
