// Serves speech models as the maker's download host does, for as long as real ones are not published. Each is a model
// that hears one sentence, in the size of the real file. An application started with ORVANE_DOWNLOAD_URL set to the
// host's address downloads from it:
//   npx tsx tests/servers/modelHost.ts 8400
// `--digests` prints what belongs into speechModelDigests.ts instead.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import type { WhisperModelEntry } from '../../src/shared/config/modelRegistry/modelEntries.ts';
import { whisperModels } from '../../src/shared/config/modelRegistry/speechModels.ts';
import { whisperModelPieces } from './makeWhisperModel.ts';

const contentOf = ({ name, expectedSizeBytes }: WhisperModelEntry) =>
  whisperModelPieces(`This is what the ${name} model hears.`, expectedSizeBytes);

/** Answers the address to give the application. */
export async function startModelHost(port = 0): Promise<{ address: string; server: Server }> {
  const server = createServer((request, response) => {
    const entry = Object.values(whisperModels).find(({ downloadUrl }) =>
      downloadUrl.endsWith(request.url ?? ''),
    );
    if (!entry) return response.writeHead(404).end();
    const size = entry.expectedSizeBytes;
    const start = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
    response.writeHead(start > 0 ? 206 : 200, {
      'Content-Length': size - start,
      ...(start > 0 && { 'Content-Range': `bytes ${start}-${size - 1}/${size}` }),
    });
    Readable.from(after(start, contentOf(entry))).pipe(response);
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
    for (const [id, entry] of Object.entries(whisperModels)) {
      const hash = createHash('sha256');
      for (const piece of contentOf(entry)) hash.update(piece);
      console.log(`  ${id}: '${hash.digest('hex')}',`);
    }
  } else {
    const { address } = await startModelHost(Number(process.argv[2] ?? 0));
    console.log(`Start the application with ORVANE_DOWNLOAD_URL=${address}`);
  }
}
