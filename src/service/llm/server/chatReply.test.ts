import { expect, test } from 'vitest';
import { buildResponseError, createStreamCollector, settleReply } from './chatReply.ts';
import { environmentOf } from './startLadder.ts';

const line = (delta: object, finish_reason?: string) =>
  JSON.stringify({ choices: [{ delta, finish_reason }] });

test('a stream passes on its answer and nothing else, however it is torn', () => {
  const text = `: keep-alive\ndata: ${line({ reasoning_content: 'hm' })}\r\ndata:${line({ content: 'Grü' })}\ndata: {"torn\n\ndata: [DONE]\ndata: ${line({ content: 'ße' }, 'length')}`;
  const pieces: string[] = [];
  const collector = createStreamCollector((piece) => pieces.push(piece));
  for (const piece of text.match(/.{1,7}/gs) ?? []) collector.add(piece);
  expect([collector.finish(), pieces]).toEqual([
    { content: 'Grüße', reasoning: 'hm', finishReason: 'length' },
    ['Grü', 'ße'],
  ]);
});

test('a stream in which the server fails is no answer', () => {
  const collector = createStreamCollector(() => undefined);
  collector.add(`data: ${line({ content: 'Half' })}\ndata: {"error":{"message":"out of memory"}}\n`);
  expect(() => collector.finish()).toThrow('llama-server request failed: out of memory');
});

test('thoughts stand in for a missing answer only where thinking was off, and never when they were cut off', () => {
  const reply = { content: '', reasoning: ' ok ', finishReason: 'stop' };
  expect([settleReply(reply, {}), settleReply(reply, { disableThinking: false })]).toEqual(['ok', '']);
  expect(() => settleReply({ ...reply, finishReason: 'length' }, {})).toThrow('Model output was truncated');
});

test.each([
  [
    400,
    { type: 'exceed_context_size_error', n_prompt_tokens: 20_000, n_ctx: 16_384 },
    'The request needs 20000 tokens of context but the model is running with 16384.',
  ],
  [
    400,
    { message: 'Request EXCEEDS the available context size' },
    'The request is longer than the context this model is running with.',
  ],
  [500, 'broken', 'llama-server returned status 500: {"error":"broken"}'],
])('status %i with %j is told as "%s"', (status, error, message) => {
  expect(buildResponseError(status, JSON.stringify({ error })).message).toBe(message);
});

test.each([
  [
    'linux',
    '/pack/server',
    { LD_LIBRARY_PATH: '/lib' },
    { LD_LIBRARY_PATH: '/pack:/lib', LLAMA_ARG_FIT: 'off', GOMP_SPINCOUNT: '3000' },
  ],
  ['darwin', '/pack/server', { LLAMA_ARG_FIT: 'on' }, { DYLD_LIBRARY_PATH: '/pack', LLAMA_ARG_FIT: 'on' }],
  [
    'win32',
    'C:\\pack\\server.exe',
    { PATH: 'C:\\bin', INTELLIGENCE_GPU_UUID: 'GPU-1' },
    { PATH: 'C:\\pack;C:\\bin', CUDA_VISIBLE_DEVICES: 'GPU-1' },
  ],
] as const)('on %s the server finds its libraries and its card', (platform, program, own, expected) => {
  expect(environmentOf(program, own, platform)).toMatchObject(expected);
});
