// Serves made models and server builds as a host that `ORVANE_DOWNLOAD_URL` names would. Their digests are not those
// of the published files, so a test hands the rows that it gets here to the code that downloads.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { WHISPER_PACKS } from '../../src/service/speech/gpu/whisperPacks.ts';
import {
  WHISPER_CPP_COMPONENT,
  WHISPER_CPP_TAG,
} from '../../src/service/speech/whisper/whisperCppRelease.ts';
import type { BinaryReleases } from '../../src/shared/config/binaryReleases.ts';
import type { ParakeetModelInfo } from '../../src/shared/config/modelRegistry/modelEntries.ts';
import type { PublishedFile } from '../../src/shared/config/modelRegistry/publishedFiles.ts';
import { parakeetModels, whisperModels } from '../../src/shared/config/modelRegistry/speechModels.ts';
import { makeWhisperModel } from './makeWhisperModel.ts';
import { writeTransducerModel } from './models/transducerModel.ts';

/**
 * The digest in lower-case hex, the form in which `publish` and `releases` hand it out.
 */
const sha256Of = (content: Uint8Array) => createHash('sha256').update(content).digest('hex');

/**
 * Writes the made model into a temporary folder under the row's `extractDir` and packs it with
 * `tar`. Because of `-C`, the archive's entries begin with `extractDir` and not with the temporary
 * path. The archive also holds the times of the files, so its digest differs from run to run and
 * has to come from the row that `publish` returns.
 */
function sherpaArchive({ extractDir, runtime }: ParakeetModelInfo): Uint8Array {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-model-host-'));
  writeTransducerModel(join(folder, extractDir), 'heard by the downloaded model', runtime);
  const archive = execFileSync('tar', ['-cjf', '-', '-C', folder, extractDir]);
  rmSync(folder, { recursive: true });
  return archive;
}

/** Runs the processor's server. */
function packArchive(program: string, libraries: readonly string[]): Promise<Uint8Array> {
  const zip = new ZipFile();
  // `exec` puts the server in the shell's place under the same process id, so a signal sent to the
  // started program reaches the server itself.
  const script = '#!/bin/sh\nexec "$ORVANE_RESOURCES/bin/whisper-server" "$@"\n';
  // The mode marks a regular file that may be executed; without those bits the unpacked script
  // could not be started.
  zip.addBuffer(Buffer.from(script), `build/${program}`, { mode: 0o100755 });
  // Each library is a stand-alone file with its own name as its content, enough to see which files
  // were unpacked.
  for (const library of libraries) zip.addBuffer(Buffer.from(library), `build/lib/${library}`);
  zip.end();
  return buffer(zip.outputStream);
}

/**
 * Starts with nothing to serve: every path answers 404 until `publish`, one of the row makers or
 * `releases` has put its content into `files`.
 */
export async function startModelHost() {
  const files = new Map<string, Uint8Array>();
  const server = createServer((request, response) => {
    const content = files.get(request.url ?? '');
    if (!content) return response.writeHead(404).end();
    // Only an open-ended range counts. `bytes=100-` starts at 100, while `bytes=0-99` or no header
    // at all gives 0 and so the whole content.
    const start = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
    // For 1000 bytes resumed at 100 this is status 206, a length of 900 and the range `bytes
    // 100-999/1000`.
    response.writeHead(start > 0 ? 206 : 200, {
      'Content-Length': content.length - start,
      ...(start > 0 && { 'Content-Range': `bytes ${start}-${content.length - 1}/${content.length}` }),
    });
    response.end(content.subarray(start));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free one, and `server.address()` below knows it only once the
  // server listens.
  await once(server, 'listening');

  /** Serves this content in a row's place, and answers the row with its digest. */
  function publish<Row extends PublishedFile>(row: Row, content: Uint8Array): Row {
    const sha256 = sha256Of(content);
    // The digest in the path keeps apart different contents whose files have the same name.
    files.set(`/models/${sha256.slice(0, 12)}/${row.downloadUrl?.split('/').at(-1)}`, content);
    return { ...row, sha256 };
  }
  const publishAll = <Row>(rows: Readonly<Record<string, Row>>, make: (row: Row) => Row) =>
    Object.fromEntries(Object.entries(rows).map(([id, row]) => [id, make(row)]));

  return {
    server,
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** By path. */
    files,
    publish,
    // All rows share one model and therefore one digest, so their paths differ only by file name.
    whisperRows() {
      const model = makeWhisperModel('Heard by the downloaded model.');
      return publishAll(whisperModels, (row) => publish({ ...row, expectedSizeBytes: model.length }, model));
    },
    parakeetRows: () =>
      publishAll(parakeetModels, (row) => publish({ ...row, expectedSizeBytes: 1 }, sherpaArchive(row))),
    /** Of the whisper server's builds for graphics cards. */
    async releases(): Promise<BinaryReleases> {
      const assets: Record<string, string> = {};
      const packs = Object.values(WHISPER_PACKS).flatMap((pack) => Object.values(pack.assets));
      for (const { assetName, binaryName, requiredLibraries = [] } of packs) {
        // Only some packs take the last one over.
        const content = await packArchive(binaryName, [...requiredLibraries, 'libggml.so.0']);
        // The path and the digest are both filed by `assetName`, so the release that is returned
        // describes just what is served.
        files.set(`/${WHISPER_CPP_COMPONENT}/${WHISPER_CPP_TAG}/${assetName}`, content);
        assets[String(assetName)] = sha256Of(content);
      }
      return { [WHISPER_CPP_COMPONENT]: { tag: WHISPER_CPP_TAG, assets } };
    },
  };
}
