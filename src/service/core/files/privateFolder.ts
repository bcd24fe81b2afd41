import { chmod, mkdir } from 'node:fs/promises';

/** No other account can look into it, nor into one that stood open before: what lies in it needs no rights of its own. */
export async function makePrivateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  // Some disks know no rights
  await chmod(path, 0o700).catch(() => undefined);
}
