import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installEngines } from '../../../../tests/servers/installEngines.ts';
import { startModelHost } from '../../../../tests/servers/modelHost.ts';
import { writeTextModel } from '../../../../tests/servers/models/textModel.ts';
import type { ConversationMessage } from '../../../shared/bridge/conversations.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import {
  type PublishedFile,
  textEmbeddingFiles,
} from '../../../shared/config/modelRegistry/publishedFiles.ts';
import { TEXT_EMBEDDING_SIZE } from '../../../shared/engines/onnxProtocol.ts';
import { isProcessAlive } from '../../core/processes/sidecarReaper.ts';
import type { LlmNeeds } from '../createLlm.ts';
import { llmTestBed } from '../testing/llmTestBed.ts';
import { chunkConversation } from './conversationChunker.ts';

const MEANINGS = [['dog', 'puppy'], ['tax', 'invoice'], ['rain']];
const FOLDER = '.cache/orvane/embedding-models/all-MiniLM-L6-v2';

const note = (id: number, content: string, space_id = 1) =>
  ({ id, title: '', content, space_id, folder_id: null }) as NoteItem;
const chat = (...texts: string[]) =>
  texts.map((content) => ({ role: 'user', content }) as ConversationMessage);

async function bedWithIndex(...more: Parameters<typeof llmTestBed>) {
  const bed = llmTestBed(...more);
  await installEngines(bed.home, 'qdrant', 'onnxWorker');
  writeTextModel(join(bed.home, FOLDER), MEANINGS);
  const { vectors } = bed.llm;
  const found = async (...query: Parameters<typeof vectors.search>) =>
    (await vectors.search(...query)).filter(({ score }) => score > 0.3).map(({ noteId }) => noteId);
  return { ...bed, vectors, found };
}

/** Knows dogs, and takes no time. */
const quickReader = (onReading?: () => void) =>
  ({
    async request(_method: string, { text = '' }: { text?: string }) {
      onReading?.();
      const vector = new Float32Array(TEXT_EMBEDDING_SIZE);
      vector[/dog|puppy/.test(text) ? 0 : 1] = 1;
      return { embeddingBuffer: vector.buffer };
    },
  }) as unknown as LlmNeeds['onnx'];

test('notes are found by meaning, in their space, as they were last written', async () => {
  const { vectors, found, pids } = await bedWithIndex();
  expect([vectors.isReady(), pids]).toEqual([true, []]);
  const notes = [note(1, 'dog in the rain'), note(2, 'tax'), note(3, 'my dog', 2), note(4, 'nothing known')];
  expect(await vectors.reindexAll(notes)).toEqual({ failed: 0 });
  expect(await vectors.search('puppy', 2)).toEqual([
    { noteId: 3, score: expect.closeTo(1), start: 0 },
    { noteId: 1, score: expect.closeTo(Math.SQRT1_2), start: 0 },
  ]);
  expect([await found('puppy', 1, { space_id: 1 }), await found('unheard of')]).toEqual([[1], []]);
  expect(await vectors.search('щенок puppy')).toEqual([]);

  await vectors.reindexAll([note(1, 'invoice')]);
  await vectors.deleteNote(2);
  expect([await found('tax'), await vectors.deleteBySpace(2), await found('dog')]).toEqual([[1], true, []]);
  const many = Array.from({ length: 300 }, (_, at) => 300 - at);
  expect([...((await vectors.getVectors(many)) ?? [])].map(([id, vector]) => [id, vector.length])).toEqual([
    [1, 384],
  ]);
  expect(await vectors.getVectors([])).toBeNull();
});

test('what stands at the end of a long note is found there, until it is gone', async () => {
  const { vectors } = await bedWithIndex();
  const long = `${'tax '.repeat(500)}${'a dog '.repeat(200)}`;
  await vectors.reindexAll([note(1, long), note(2, 'rain')]);
  const [best] = await vectors.search('puppy', 5);
  expect([best?.noteId, long.slice(best?.start)]).toEqual([1, expect.stringContaining('a dog')]);
  await vectors.reindexAll([{ ...note(1, 'a dog'), enhanced_content: 'tax '.repeat(500) }]);
  expect((await vectors.search('puppy', 1))[0]?.score).toBeGreaterThan(0.3);
  await vectors.reindexAll([note(1, 'tax')]);
  expect((await vectors.search('puppy', 5)).filter(({ score }) => score > 0.3)).toEqual([]);
});

test('of a long note only the passages that changed are read again, and its very end is found', async () => {
  let readings = 0;
  const onnx = quickReader(() => readings++);
  const { vectors } = await bedWithIndex({ onnx });
  const text = Array.from({ length: 1000 }, (_, at) => `Number ${at * 7919} is about the weather. `).join('');
  await vectors.reindexAll([note(1, `${text}A dog.`)]);
  expect(readings).toBeGreaterThan(50);
  readings = 0;
  await vectors.reindexAll([note(1, `${text.slice(0, 20_000)}New. ${text.slice(20_000)}A dog.`)]);
  expect(readings).toBeLessThan(8);
  expect(await vectors.search('puppy', 1)).toEqual([
    { noteId: 1, score: expect.closeTo(1), start: expect.any(Number) },
  ]);
});

test('a chat is found once, by its best chunk, until it is rewritten or deleted', async () => {
  const { vectors } = await bedWithIndex();
  await vectors.upsertConversationChunks(4, 'Walks', chat('dog', 'rain', 'a', 'b', 'c', 'd', 'dog', 'f'));
  await vectors.upsertConversationChunks(9, 'Money', chat('tax'));
  expect(await vectors.searchConversations('puppy')).toEqual([
    { conversationId: 4, score: expect.closeTo(1) },
  ]);
  await vectors.upsertConversationChunks(4, 'Walks', chat('rain'));
  await vectors.deleteConversationChunks(9);
  expect(await vectors.searchConversations('puppy invoice')).toEqual([]);
});

test.each([
  [0, []],
  [5, ['12345']],
  [7, ['12345', '4567']],
  [8, ['12345', '45678', '78']],
])('%i messages are cut into %j', (count, runs) => {
  const messages = [{ role: 'system', content: '0' }, ...chat(...'12345678'.slice(0, count))];
  expect(chunkConversation('Title', messages).map((text) => text.replace(/\D/g, ''))).toEqual(runs);
});

test('a server that dies or hangs is replaced with its data, three times at most', async () => {
  const { vectors, found, pids } = await bedWithIndex({ healthIntervalMs: 50 });
  await vectors.reindexAll([note(1, 'dog')]);
  for (const signal of ['SIGKILL', 'SIGSTOP', 'SIGKILL', 'SIGKILL']) {
    await vi.waitFor(async () => expect(await found('puppy')).toEqual([1]));
    process.kill(Number(pids.at(-1)), signal);
    await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
  }
  await vi.waitFor(() => expect(vectors.isReady()).toBe(false));
  expect([await found('puppy'), await vectors.reindexAll([note(2, 'tax')]), pids.length]).toEqual([
    [],
    { failed: 1 },
    4,
  ]);
});

test('the server ends when nobody has used it for a while, and the next use starts it again', async () => {
  const vectorIdleMs = 123_456;
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const { vectors, found, pids } = await bedWithIndex({ vectorIdleMs, onnx: quickReader() });
  await vectors.reindexAll([note(1, 'dog')]);
  for (let pause = 0; pause < 4; pause++) {
    timers.mock.calls.findLast(([, milliseconds]) => milliseconds === vectorIdleMs)?.[0]();
    await vi.waitFor(() => expect(pids.filter(isProcessAlive)).toEqual([]));
    expect(await found('puppy')).toEqual([1]);
  }
  expect(pids).toHaveLength(5);
  timers.mockRestore();
});

test('a stop wins over a start, and the server answers neither a web page nor another account', async () => {
  const first = await bedWithIndex();
  await first.found('dog');
  const port = /http_port: (\d+)/.exec(
    readFileSync(join(first.home, '.cache/orvane/qdrant-data/config.yaml'), 'utf8'),
  )?.[1];
  const statusFor = async (headers?: HeadersInit) =>
    (await fetch(`http://127.0.0.1:${port}/collections/notes`, headers && { headers })).status;
  expect([await statusFor({ Origin: 'https://example.com' }), await statusFor()]).toEqual([403, 401]);

  const second = await bedWithIndex();
  await Promise.all([second.found('dog'), second.llm.shutDown()]);
  expect(second.pids).toEqual([]);
});

test('the model is fetched at the start and used at once', async () => {
  const host = await startModelHost();
  onTestFinished(() => void host.server.close());
  const embeddingFiles: Record<string, PublishedFile> = {};
  const { llm, home } = llmTestBed({ embeddingFiles });
  await installEngines(home, 'qdrant');
  writeTextModel(home, MEANINGS);
  for (const [name, row] of Object.entries(textEmbeddingFiles))
    embeddingFiles[name] = host.publish(row, readFileSync(join(home, name)));
  vi.stubEnv('ORVANE_DOWNLOAD_URL', host.address);
  expect(llm.vectors.isReady()).toBe(false);
  await llm.start();
  await vi.waitFor(() => expect(llm.vectors.isReady()).toBe(true));
});
