/*
 * Unpacks tar and zip archives and finds files in the result. The system's tool is tried first; if
 * it fails, the archive is unpacked again by libraries within this process, into the same folder.
 * A failure of the second attempt goes to the caller.
 */
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { extract } from 'tar';
import unbzip2 from 'unbzip2-stream';
import { type Entry, open, type ZipFile } from 'yauzl';
import type { Logger } from '../../../shared/logger.ts';
import { runProgram } from '../../processes/runProgram.ts';
import { runSystemTar } from './systemTar.ts';

/** Unpacks a tar or zip archive, with the system's own tool where that works: it is many times faster. */
export async function extractArchive(archive: string, destination: string, logger: Logger): Promise<void> {
  const isZip = archive.endsWith('.zip');
  await mkdir(destination, { recursive: true });
  // A missing tool and one that fails halfway are treated alike. Files already written may be
  // there when the second attempt begins.
  try {
    // Windows' tar reads zip archives too.
    if (isZip && process.platform !== 'win32') await runUnzip(archive, destination);
    else await runSystemTar(archive, destination);
  } catch (failure) {
    const { message } = failure as Error;
    logger.info('The system could not unpack an archive, unpacking it here', { archive, message });
    await (isZip ? unpackZip(archive, destination) : unpackTar(archive, destination));
  }
}

async function runUnzip(archive: string, destination: string): Promise<void> {
  // `-o` overwrites without asking; a question would wait for an answer that nobody gives.
  const { code, error, stderr } = await runProgram('unzip', ['-q', '-o', archive, '-d', destination]);
  if (code !== 0) throw error ?? new Error(`unzip ended with code ${code}: ${stderr}`);
}

async function unpackTar(archive: string, destination: string): Promise<void> {
  const unpacked = extract({ cwd: destination });
  const packed = createReadStream(archive);
  // The tar reader recognises gzip by itself but not bzip2, so only names ending in "bz2" get the
  // extra step.
  await (/bz2$/i.test(archive) ? pipeline(packed, unbzip2(), unpacked) : pipeline(packed, unpacked));
}

async function unpackZip(archive: string, destination: string): Promise<void> {
  // With lazy entries the reader moves on only when `readEntry` is called, so one file is written
  // at a time.
  const zip: ZipFile = await promisify<string, object, ZipFile>(open)(archive, { lazyEntries: true });
  const openEntry = promisify<Entry, Readable>(zip.openReadStream.bind(zip));
  await new Promise((resolve, reject) => {
    zip.on('error', reject).on('end', resolve);
    zip.on('entry', async (entry: Entry) => {
      try {
        // The reader refuses names that lead out of the destination.
        const path = join(destination, entry.fileName);
        // A name ending in a slash is a folder. Folders are made for the files in them, so an
        // empty one does not appear.
        if (!entry.fileName.endsWith('/')) {
          await mkdir(dirname(path), { recursive: true });
          await pipeline(await openEntry(entry), createWriteStream(path));
        }
        // Asked for only after the file is written; "end" therefore comes after the last file is
        // complete.
        zip.readEntry();
      } catch (failure) {
        zip.close();
        // A rejection inside this async listener would not reach the outer promise by itself.
        reject(failure);
      }
    });
    zip.readEntry();
  });
}

/** Every file below a folder whose name fits. */
export async function findFiles(folder: string, fits: (name: string) => boolean): Promise<string[]> {
  // `fits` sees the bare name without its folder. The result joins it to the folder where it was
  // found.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => !entry.isDirectory() && fits(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}
