import { existsSync } from 'node:fs';
import { access, chmod, constants, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';

/** No other account can look into it, nor into one that stood open before: what lies in it needs no rights of its own. */
export async function makePrivateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 }).catch(async (failure) => {
    // Of a disk that can't be written this says that a folder is missing
    await access(nearestFolder(path), constants.W_OK);
    throw failure;
  });
  // Some disks know no rights
  await chmod(path, 0o700).catch(() => undefined);
}

const nearestFolder = (path: string): string => (existsSync(path) ? path : nearestFolder(dirname(path)));
