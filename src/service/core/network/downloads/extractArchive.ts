import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Logger } from '../../../../shared/logger.ts';
import { runProgram } from '../../processes/runProgram.ts';
import { runSystemTar } from './systemTar.ts';

/** Unpacks a tar or zip archive, with the system's own tool where that works: it is many times faster. */
export async function extractArchive(archive: string, destination: string, logger: Logger): Promise<void> {
  const isZip = archive.endsWith('.zip');
  await mkdir(destination, { recursive: true });
  try {
    // Windows' tar reads zip archives too.
    if (isZip && process.platform !== 'win32') await runUnzip(archive, destination);
    else await runSystemTar(archive, destination);
  } catch (failure) {
    const { message } = failure as Error;
    logger.info('The system could not unpack an archive, unpacking it here', { archive, message });
    const { unpackTar, unpackZip } = await import('./unpackArchive.ts');
    await (isZip ? unpackZip(archive, destination) : unpackTar(archive, destination));
  }
}

async function runUnzip(archive: string, destination: string): Promise<void> {
  const { code, error, stderr } = await runProgram('unzip', ['-q', '-o', archive, '-d', destination]);
  if (code !== 0) throw error ?? new Error(`unzip ended with code ${code}: ${stderr}`);
}

/** Every file below a folder whose name fits. */
export async function findFiles(folder: string, fits: (name: string) => boolean): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory() && fits(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}
