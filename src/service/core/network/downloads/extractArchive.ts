/*
 * Unpacks archives into a folder and finds files in the unpacked tree. The system's own program
 * goes first; when it fails, tar archives fall back to the in-process unpacker, and zip archives
 * to PowerShell on Windows or the in-process unpacker elsewhere. The second attempt writes into
 * the same folder without clearing it, so it has to overwrite whatever the first one left there.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { runProgram } from '../../processes/runProgram.ts';
import { runSystemTar } from './systemTar.ts';

/** Unpacks a tar or zip archive, with the system's own tool where that works: it is many times faster. */
export async function extractArchive(archive: string, destination: string, logger: Logger): Promise<void> {
  // The folder must exist before either tar runs, as both change into it and neither creates it.
  await mkdir(destination, { recursive: true });
  if (archive.endsWith('.zip')) return extractZip(archive, destination, logger);
  try {
    await runSystemTar(archive, destination);
  } catch (failure) {
    logger.info('System tar failed, extracting in process', { archive, error: messageOf(failure) });
    const { unpackTar } = await import('./unpackArchive.ts');
    await unpackTar(archive, destination);
  }
}

async function extractZip(archive: string, destination: string, logger: Logger): Promise<void> {
  const isWindows = process.platform === 'win32';
  try {
    // Windows' tar reads zip archives too.
    await (isWindows
      ? runSystemTar(archive, destination)
      : run('unzip', ['-q', '-o', archive, '-d', destination]));
  } catch (failure) {
    const next = isWindows
      ? 'tar extraction failed, trying PowerShell'
      : 'unzip failed, extracting in process';
    logger.info(next, { archive, error: messageOf(failure) });
    try {
      await (isWindows ? expandArchive(archive, destination) : unzipHere(archive, destination));
    } catch (error) {
      // Only the second failure reaches the caller; the first one is found in the log alone.
      throw new Error(`Zip extraction failed: ${messageOf(error)}`);
    }
  }
}

const unzipHere = async (archive: string, destination: string): Promise<void> =>
  (await import('./unpackArchive.ts')).unpackZip(archive, destination);

function expandArchive(archive: string, destination: string): Promise<void> {
  // PowerShell reads a doubled quote within single quotes as one, so `C:\it's.zip` is written as
  // `'C:\it''s.zip'`.
  const quoted = (path: string) => `'${path.replaceAll("'", "''")}'`;
  const command = `Expand-Archive -Force -LiteralPath ${quoted(archive)} -DestinationPath ${quoted(destination)}`;
  return run('powershell', ['-NoProfile', '-Command', command]);
}

async function run(program: string, args: readonly string[]): Promise<void> {
  const { code, error, stderr } = await runProgram(program, args);
  // An error reported by the runner is thrown unchanged; otherwise the exit code and stderr make
  // up the message.
  if (code !== 0) throw error ?? new Error(`${program} ended with code ${code}: ${stderr}`);
}

/** Every file below a folder whose name fits. */
export async function findFiles(folder: string, pattern: RegExp): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory() && pattern.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}

/** The first file of exactly this name. */
export async function findFile(folder: string, name: string): Promise<string | undefined> {
  // `/^/` matches every name, so the exact comparison is left to `basename`, and a dot in the name
  // needs no escaping.
  const files = await findFiles(folder, /^/);
  return files.find((path) => basename(path) === name);
}
