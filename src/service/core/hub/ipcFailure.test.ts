/*
 * Checks how thrown values become plain answers for a window: toIpcFailure adds success: false,
 * while serializeIpcError wraps a handler and gives back just the error's parts.
 */
import { expect, test } from 'vitest';
import { serializeIpcError, toIpcFailure } from './ipcFailure.ts';

/**
 * The status is there to be dropped: no expected answer contains it.
 */
const refused = Object.assign(new Error('Slow down'), {
  code: 'PROVIDER_RATE_LIMITED',
  messageKey: 'errors.rateLimited',
  status: 429,
});

test.each([
  [
    'an error with a code',
    refused,
    { error: 'Slow down', code: 'PROVIDER_RATE_LIMITED', messageKey: 'errors.rateLimited' },
  ],
  ['an error without one', Object.assign(new Error('Broken'), { code: '' }), { error: 'Broken' }],
  ['a thrown text', 'Broken', { error: 'Broken' }],
  ['a thrown nothing', undefined, { error: 'undefined' }],
])('%s becomes a failure answer', (_what, thrown, expected) => {
  // The strict comparison also fails on a key that holds undefined, so an empty code must leave no
  // code key at all.
  expect(toIpcFailure(thrown)).toStrictEqual({ success: false, ...expected });
});

test('a wrapped handler answers what it found, or all that its caller needs to raise the error again', async () => {
  const transcribe = serializeIpcError((loud: boolean) => {
    if (!loud) throw refused;
    return { text: 'hello' };
  });
  expect(await transcribe(true)).toStrictEqual({ text: 'hello' });
  expect(await transcribe(false)).toStrictEqual({
    error: 'Slow down',
    code: 'PROVIDER_RATE_LIMITED',
    messageKey: 'errors.rateLimited',
  });
});
