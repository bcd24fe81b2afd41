/*
 * Checks the path from the bytes of a model header to the window a server is opened with.
 * Synthetic headers go through the real reader, then the cost of a token, the ceiling of a machine
 * and the choice of a window are each tested with tables. The expected numbers follow from the
 * constants of the policy, so a changed constant changes them too.
 */
import { expect, test } from 'vitest';
import { ggufFile, makeLanguageModel } from '../../../../tests/servers/models/languageModel.ts';
import { readGgufMetadata } from './ggufMetadata.ts';
import { kvBytesPerToken, resolveContextCeiling, resolveContextSize } from './llamaContextPolicy.ts';

const GIB = 2 ** 30;
/**
 * subarray stops at the end of the buffer, which gives the reader the short answer it expects from
 * a file.
 */
const read = (file: Buffer) => readGgufMetadata((offset, length) => file.subarray(offset, offset + length));
const header = (facts: Parameters<typeof ggufFile>[0]) =>
  ggufFile({ 'general.architecture': 'x', 'x.block_count': 32, ...facts });
/**
 * Buffer.concat makes a copy, so the filled byte does not reach the file passed in.
 */
const changed = (file: Buffer, offset: number, value: number) =>
  Buffer.concat([file]).fill(value, offset, offset + 1);

test('the header of a model is read past its vocabulary', () => {
  expect(read(makeLanguageModel('Yes.', 8192))).toMatchObject({
    architecture: 'llama',
    blockCount: 1,
    contextLength: 8192,
    hasRecurrentState: false,
  });
  expect(read(header({ 'y.context_length': 9, 'x.ssm.state_size': 1 }))).toMatchObject({
    contextLength: undefined,
    hasRecurrentState: true,
  });
});

// The offsets follow the header's layout: magic at 0, version at 4, tensor count at 8, entry count
// at 16, length of the first key at 24. A 1 at byte 18 adds 65,536 entries, above the limit of
// 4096, and 127 at byte 31 lifts the key length past the safe integers.
test.each([
  ['another kind', changed(header({}), 0, 0)],
  ['the first version', changed(header({}), 4, 1)],
  ['too many entries', changed(header({}), 18, 1)],
  ['an endless key', changed(header({}), 31, 127)],
  ['no architecture', header({ 'general.architecture': '' })],
  ['an end inside its vocabulary', makeLanguageModel('Yes.').subarray(0, 1_101_000)],
])('a file of %s tells nothing', (_, file) => {
  expect(read(file)).toBeNull();
});

const widths = { 'x.attention.key_length': 128, 'x.attention.value_length': 128 };
// Layers, widest head count, key plus value width and 2 bytes multiply: 32 * 8 * 256 * 2 =
// 131,072. Without widths, 4096 / 32 gives 128 for each, but 4000 / 48 is no whole number and
// gives null.
test.each([
  [{ 'x.attention.head_count_kv': 8, ...widths }, 131_072],
  [
    { 'x.attention.head_count_kv': [8, 8, 2, 8], 'x.embedding_length': 4096, 'x.attention.head_count': 32 },
    131_072,
  ],
  [{ 'x.attention.head_count_kv': 8, 'x.embedding_length': 4000, 'x.attention.head_count': 48 }, null],
  [{ 'x.attention.head_count_kv': [0, 0], ...widths }, null],
  [{ 'x.attention.head_count_kv': Array(2000).fill(8), ...widths }, null],
])('a token of model %# costs %j', (facts, bytes) => {
  expect(kvBytesPerToken(read(header(facts)))).toBe(bytes);
});

// With no changes, half of 32 GiB less 2 GiB, 4 GiB of weights and 384 MiB leaves 9856 MiB. At
// 131,072 + 4096 bytes a token that pays for about 76,458 tokens, cut to 149 * 512 = 76,288.
test.each([
  [{ totalMemoryBytes: 16 * GIB }, 16_384, 'floor', 512],
  [{ trainedContextTokens: 40_960, discreteGpuUnverified: true }, 40_960, 'trained-context-bound', 2048],
  [{ discreteGpuUnverified: true }, 65_536, 'gpu-cap', 2048],
  [{}, 76_288, 'memory-bound', 2048],
  [{ hasRecurrentState: true, draftWeightsBytes: 2 * GIB }, 56_320, 'memory-bound', 1824],
  [{ totalMemoryBytes: 0 }, 16_384, 'no-memory-info', 512],
  [{ kvBytesPerToken: null }, 16_384, 'unknown-kv-cost', 512],
])('with %j the ceiling is %i (%s)', (facts, ceiling, reason, cacheRamMiB) => {
  const machine = {
    totalMemoryBytes: 32 * GIB,
    weightsBytes: 4 * GIB,
    kvBytesPerToken: 131_072,
    trainedContextTokens: 131_072,
  };
  expect(resolveContextCeiling({ ...machine, ...facts })).toEqual({ ceiling, reason, cacheRamMiB });
});

// 300,000 lies above the largest step, so the ceiling alone decides. A ceiling of 4096 is raised
// to the baseline of 16,384.
test.each([
  [{ needed: 10_000 }, 16_384],
  [{ needed: 16_385, ceiling: 65_536 }, 32_768],
  [{ needed: 35_000, ceiling: 40_960 }, 40_960],
  [{ needed: 300_000, ceiling: 300_032 }, 300_032],
  [{ needed: 20_000, ceiling: 4096 }, 16_384],
  [{ floor: 32_768, ceiling: 65_536 }, 32_768],
])('%j gets a window of %i', (request, size) => {
  expect(resolveContextSize(request)).toBe(size);
});
