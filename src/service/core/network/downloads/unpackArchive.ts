// Loaded only where the system has no tool for an archive.
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { extract } from 'tar';
import unbzip2 from 'unbzip2-stream';
import { type Entry, open, type ZipFile } from 'yauzl';

export async function unpackTar(archive: string, destination: string): Promise<void> {
  const unpacked = extract({ cwd: destination });
  const packed = createReadStream(archive);
  // The tar library detects gzip by itself but not bzip2, which is therefore decompressed first.
  // The pattern fits both `.tar.bz2` and `.tbz2`.
  await (/bz2$/i.test(archive) ? pipeline(packed, unbzip2(), unpacked) : pipeline(packed, unpacked));
}

export async function unpackZip(archive: string, destination: string): Promise<void> {
  // With `lazyEntries` an entry arrives only when asked for, so one file is written at a time.
  const zip: ZipFile = await promisify<string, object, ZipFile>(open)(archive, { lazyEntries: true });
  const openEntry = promisify<Entry, Readable>(zip.openReadStream.bind(zip));
  await new Promise((resolve, reject) => {
    zip.on('error', reject).on('end', resolve);
    zip.on('entry', async (entry: Entry) => {
      try {
        // The reader refuses names that lead out of the destination.
        const path = join(destination, entry.fileName);
        // An entry such as `bin/` writes nothing; `bin/tool` creates `bin` itself, because an
        // archive need not list its folders.
        if (!entry.fileName.endsWith('/')) {
          await mkdir(dirname(path), { recursive: true });
          await pipeline(await openEntry(entry), createWriteStream(path));
        }
        // Without this request neither another entry nor `end` would follow, and the promise would
        // stay pending.
        zip.readEntry();
      } catch (failure) {
        zip.close();
        reject(failure);
      }
    });
    zip.readEntry();
  });
}
