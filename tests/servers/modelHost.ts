// Serves speech models and server builds as the maker's download host does, for as long as real ones are not published.
// A whisper model hears one sentence and has the size of the real file. A sherpa model is a few bytes that the small
// recogniser takes, and a build for graphics cards runs the processor's server. An application started with
// ORVANE_DOWNLOAD_URL set to the host's address downloads from it:
//   npx tsx tests/servers/modelHost.ts 8400
// `--digests` prints what belongs into speechModelDigests.ts and binaryReleases.ts instead.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { WHISPER_PACKS } from '../../src/service/speech/gpu/whisperPacks.ts';
import { binaryReleases } from '../../src/shared/config/binaryReleases.ts';
import type { SherpaModelEntry } from '../../src/shared/config/modelRegistry/modelEntries.ts';
import { parakeetModels, whisperModels } from '../../src/shared/config/modelRegistry/speechModels.ts';
import { getRequiredModelFiles } from '../../src/shared/speech/parakeetModelInfo.ts';
import { whisperModelPieces } from './makeWhisperModel.ts';

interface ServedFile {
  /** As the tables call it. */
  name: string;
  address: string;
  /** The same bytes each time. */
  make(): Promise<Uint8Array[]>;
}

/** Also readable where nobody is its owner, and without a time. */
const PLAIN_TAR = [
  '--sort=name',
  '--mtime=@0',
  '--owner=0',
  '--group=0',
  '--mode=u=rwX,go=rX',
  '--format=ustar',
];

function sherpaArchive(id: string, { name, extractDir }: SherpaModelEntry): Uint8Array {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-model-host-'));
  mkdirSync(join(folder, extractDir));
  for (const file of getRequiredModelFiles(id)) {
    writeFileSync(join(folder, extractDir, file), `Stands in for ${file} of ${name}.\n`);
  }
  const archive = execFileSync('tar', [...PLAIN_TAR, '-cjf', '-', '-C', folder, extractDir]);
  rmSync(folder, { recursive: true });
  return archive;
}

function packArchive(program: string, libraries: readonly string[]): Promise<Uint8Array> {
  const zip = new ZipFile();
  const options = { mtime: new Date(2026, 0, 1), mode: 0o100755, compress: false, forceDosTimestamp: true };
  const script = '#!/bin/sh\nexec "$ORVANE_RESOURCES/bin/whisper-server" "$@"\n';
  zip.addBuffer(Buffer.from(script), `build/${program}`, options);
  for (const library of libraries) zip.addBuffer(Buffer.from(library), `build/lib/${library}`, options);
  zip.end();
  return buffer(zip.outputStream);
}

const files: ServedFile[] = [
  ...Object.entries(whisperModels).map(([id, { name, downloadUrl, expectedSizeBytes }]) => ({
    name: id,
    address: downloadUrl,
    make: async () => whisperModelPieces(`This is what the ${name} model hears.`, expectedSizeBytes),
  })),
  ...Object.entries(parakeetModels).map(([id, entry]) => ({
    name: id,
    address: entry.downloadUrl,
    make: async () => [sherpaArchive(id, entry)],
  })),
  ...Object.values(WHISPER_PACKS).flatMap(({ assets }) =>
    Object.values(assets).map(({ archive, program, requiredLibraries = [] }) => ({
      name: String(archive),
      address: `/whisper-cpp/${binaryReleases.components['whisper-cpp']?.tag}/${archive}`,
      // Only some packs take the last one over.
      make: async () => [await packArchive(program, [...requiredLibraries, 'libggml.so.0'])],
    })),
  ),
];

const sizeOf = (pieces: readonly Uint8Array[]) => pieces.reduce((size, piece) => size + piece.length, 0);

/** Answers the address to give the application. */
export async function startModelHost(port = 0): Promise<{ address: string; server: Server }> {
  const server = createServer(async (request, response) => {
    const file = files.find(({ address }) => address.endsWith(request.url ?? ''));
    if (!file) return response.writeHead(404).end();
    const pieces = await file.make();
    const size = sizeOf(pieces);
    const start = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
    response.writeHead(start > 0 ? 206 : 200, {
      'Content-Length': size - start,
      ...(start > 0 && { 'Content-Range': `bytes ${start}-${size - 1}/${size}` }),
    });
    Readable.from(after(start, pieces)).pipe(response);
  }).listen(port, '127.0.0.1');
  await once(server, 'listening');
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, server };
}

function* after(start: number, pieces: readonly Uint8Array[]): Generator<Uint8Array> {
  let position = 0;
  for (const piece of pieces) {
    const rest = piece.subarray(Math.max(0, start - position));
    position += piece.length;
    if (rest.length > 0) yield rest;
  }
}

if (import.meta.filename === process.argv[1]) {
  if (process.argv[2] === '--digests') {
    for (const { name, make } of files) {
      const hash = createHash('sha256');
      for (const piece of await make()) hash.update(piece);
      console.log(`  '${name}': '${hash.digest('hex')}',`);
    }
  } else {
    const { address } = await startModelHost(Number(process.argv[2] ?? 0));
    console.log(`Start the application with ORVANE_DOWNLOAD_URL=${address}`);
  }
}
