/*
 * Runs model downloads and deletions through the channels that the windows call, against a fake
 * network and a real folder. Each test sets the answers by file name, then compares the replies,
 * the pushed events and what is left on disk. The last test does the same for the graphics card
 * pack, with an archive built by tar.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { llmTestBed } from '../testing/llmTestBed.ts';

/**
 * The default is above the 1,000,000 bytes that a model file must exceed to count as valid.
 */
const file = (size = 2_000_000) =>
  new Response(Buffer.alloc(size), { headers: { 'Content-Length': `${size}` } });
const refusal = () => new Response('', { status: 404 });

/** Answers each address by its last part. */
function bedWithHub(files: Record<string, (signal?: AbortSignal | null) => Response | Promise<Response>>) {
  const asked: string[] = [];
  const bed = llmTestBed({
    fetch: async (url, request) => {
      asked.push(String(url));
      return (files[String(url).split('/').at(-1) ?? ''] ?? refusal)(request?.signal);
    },
  });
  return {
    ...bed,
    asked,
    // Each push is recorded with its channel first, and only the event is compared.
    events: () => bed.pushed.map(([, event]) => Object(event)),
    onDisk: () => readdirSync(join(bed.home, 'cache/models')),
  };
}

test('a model and its drafter come under one bar, and go together', async () => {
  const { call, asked, events, onDisk, home } = bedWithHub({
    'drafted.gguf': () => file(),
    'draft.gguf': () => file(2_500_000),
  });
  const path = join(home, 'cache/models/drafted.gguf');
  expect(await call('modelDownload', 'drafted')).toEqual({ success: true, path });
  expect(asked).toEqual([
    'https://hub.test/maker/models/resolve/main/drafted.gguf',
    'https://hub.test/maker/drafts/resolve/main/draft.gguf',
  ]);
  // The two stated sizes add up to 4,000,000, so the model's 2,000,000 bytes make 50 percent. The
  // drafter sends 2,500,000, yet the bar ends at the total and does not run past it.
  expect(events()).toMatchObject([
    { type: 'progress', progress: 50, totalSize: 4_000_000, sequence: 2 },
    { type: 'progress', progress: 100, downloadedSize: 4_000_000, sequence: 3 },
    { type: 'complete', progress: 100, sequence: 4 },
  ]);
  expect((await call('modelGetAll'))[2]).toMatchObject({
    providerId: 'maker',
    isDownloaded: true,
    isDownloading: false,
    path,
  });
  // The file is already there, so no address is asked again. A complete event still comes, with a
  // total of 0 because no progress was recorded.
  await call('modelDownload', 'drafted');
  expect([asked.length, events().at(-1)]).toMatchObject([2, { type: 'complete', totalSize: 0 }]);
  expect([await call('modelDelete', 'drafted'), onDisk()]).toEqual([{ success: true }, []]);
});

// A 404 throws and a file of 10 bytes arrives but fails the size check. Both ways the download
// succeeds and the drafter's file is gone.
test.each([
  ['missing', refusal],
  ['too small', () => file(10)],
])('a model whose drafter is %s is kept without it', async (_, draft) => {
  const { call, onDisk } = bedWithHub({ 'drafted.gguf': () => file(), 'draft.gguf': draft });
  expect([(await call('modelDownload', 'drafted')).success, onDisk()]).toEqual([true, ['drafted.gguf']]);
});

// The rows fail at different stages: the size check after the fetch, the status, the connection,
// and the disk check before any request. The required space is 1.2 times the model's size, so
// 1.2e18 stands for a model of 1e18 bytes.
test.each([
  ['one', () => file(10), 'DOWNLOAD_CORRUPTED', { size: 10, minSize: 1_000_000 }],
  ['one', refusal, 'DOWNLOAD_FAILED', { statusCode: 404 }],
  ['one', () => Promise.reject(new Error('no route')), 'NETWORK_ERROR', { error: 'no route' }],
  ['huge', refusal, 'INSUFFICIENT_DISK_SPACE', { required: 1.2e18 }],
])('a download of %s that fails leaves nothing (%#)', async (id, answer, code, details) => {
  const { call, events, onDisk } = bedWithHub({ 'one.gguf': answer });
  expect(await call('modelDownload', id)).toMatchObject({ success: false, code, details });
  expect([events().at(-1), onDisk()]).toMatchObject([{ type: 'error', code }, []]);
});

test('a download runs once, beside others, until it is cancelled', async () => {
  // Settles only when its signal aborts, which keeps the first download running for the whole
  // test.
  const endless = (signal?: AbortSignal | null) =>
    new Promise<Response>((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  const { call, asked, events } = bedWithHub({ 'one.gguf': endless, 'two.gguf': () => file() });
  const first = call('modelDownload', 'one');
  // The second request is refused before it can push anything, so there are no events yet.
  expect([(await call('modelDownload', 'one')).code, events()]).toEqual(['DOWNLOAD_IN_PROGRESS', []]);
  expect(await call('modelDownload', 'two')).toMatchObject({ success: true });
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  // The second model is complete by now, so there is nothing to cancel and the answer is false.
  expect([await call('modelCancelDownload', 'two'), await call('modelCancelDownload', 'one')]).toEqual([
    { success: false },
    { success: true },
  ]);
  expect(await first).toMatchObject({ code: 'DOWNLOAD_CANCELLED', error: 'Download cancelled by user' });
});

test('the pack for graphics cards is installed under its own name, with its libraries, and deleted', async () => {
  const name = 'llama-b9763-bin-ubuntu-vulkan-x64.tar.gz';
  // This and the digest use bed, which is declared below. That works because both run only when a
  // request is answered.
  const archive = () => execFileSync('tar', ['-czf', '-', '-C', bed.home, 'build']);
  // tar runs once for the digest and again for the served archive, so the build folder must stay
  // the same between the two.
  const digest = () => `sha256:${createHash('sha256').update(archive()).digest('hex')}`;
  const bed: ReturnType<typeof bedWithHub> = bedWithHub({
    b9763: () =>
      Response.json({
        assets: [{ name, browser_download_url: `https://host.test/${name}`, digest: digest() }],
      }),
    [name]: () => new Response(archive()),
  });
  // The text file has .so inside its name but is no library, and must not be installed.
  for (const entry of ['llama-server', 'libllama.so.0.1', 'notes.so.txt'])
    bed.write(`build/bin/${entry}`, entry);
  // The link is installed beside the library it points to, and counts as one of the three deleted
  // entries.
  symlinkSync('libllama.so.0.1', join(bed.home, 'build/bin/libllama.so'));

  expect(await bed.call('downloadLlamaVulkanBinary')).toEqual({ success: true });
  expect(readdirSync(join(bed.home, 'bin/llama-vulkan'))).toEqual([
    'libllama.so',
    'libllama.so.0.1',
    'llama-server-vulkan',
  ]);
  expect(await bed.call('deleteLlamaVulkanBinary')).toEqual({ success: true, deletedCount: 3 });
  expect(bed.settings).toMatchObject([{ LLAMA_VULKAN_ENABLED: 'true' }, { LLAMA_VULKAN_ENABLED: null }]);
});
