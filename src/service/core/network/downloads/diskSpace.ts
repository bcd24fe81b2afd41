/*
 * Measures the free room on the volume that holds a folder and turns a shortage into a translated
 * error in whole megabytes. requireDiskSpace runs checkDiskSpace first and words its result with
 * describeLackOfSpace; callers can tell the refusal by its code.
 */
import { mkdir, statfs } from 'node:fs/promises';
import { translate } from '../../i18nMain.ts';

const MEGABYTE = 1_000_000;

/** Where the space cannot be told, it counts as enough. */
export async function checkDiskSpace(
  folder: string,
  requiredBytes: number,
): Promise<{ ok: boolean; availableBytes: number }> {
  try {
    const { bavail, bsize } = await statfs(folder);
    return { ok: bavail * bsize >= requiredBytes, availableBytes: bavail * bsize };
  } catch {
    return { ok: true, availableBytes: Number.POSITIVE_INFINITY };
  }
}

type SpacePurpose = 'any' | 'model' | 'packedModel';

export function describeLackOfSpace(
  bytes: number,
  availableBytes: number,
  purpose: SpacePurpose = 'any',
): string {
  const [needed, available] = [Math.round(bytes / MEGABYTE), Math.round(availableBytes / MEGABYTE)];
  return translate(`noDiskSpace.${purpose}`, { needed, available });
}

/** Refuses what a folder's volume has no room for. */
export async function requireDiskSpace(folder: string, bytes: number, purpose?: SpacePurpose): Promise<void> {
  // The folder must exist before it is measured: statfs fails on a missing path, and
  // checkDiskSpace would then report endless room.
  await mkdir(folder, { recursive: true });
  const { ok, availableBytes } = await checkDiskSpace(folder, bytes);
  if (ok) return;
  throw Object.assign(new Error(describeLackOfSpace(bytes, availableBytes, purpose)), {
    code: 'INSUFFICIENT_DISK_SPACE',
  });
}
