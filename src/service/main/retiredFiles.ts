import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inHomeCache } from '../llm/search/homeCache.ts';

/** What older versions kept: no stale credential stays on the disk. */
const RETIRED_ACCOUNT_FILENAMES = ['auth-token.bin', 'account-scope-binding.json'];
const LINUX_RESTORE_TOKEN_FILENAME = '.linux-system-audio-restore-token.json';

/** Each version leaves its own behind. What is still in use is compiled anew at the next start. */
const COMPILED_KEPT_MS = 90 * 24 * 3_600_000;

async function removeOldCompiledFiles(): Promise<void> {
  const folder = inHomeCache('compiled');
  for (const name of await readdir(folder, { recursive: true })) {
    const file = await stat(join(folder, name));
    if (file.isFile() && Date.now() - file.mtimeMs > COMPILED_KEPT_MS) await rm(join(folder, name));
  }
}

export async function removeRetiredFiles(userData: string): Promise<void> {
  const files = [...RETIRED_ACCOUNT_FILENAMES, LINUX_RESTORE_TOKEN_FILENAME];
  await Promise.allSettled([
    ...files.map((file) => rm(join(userData, file), { force: true })),
    removeOldCompiledFiles(),
  ]);
}
