import { stat } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { answerWithin } from './answerWithin.ts';

test('takes an answer that came in time, also where a halt of this process let it hear the clock first', async () => {
  const asked = answerWithin(stat('.'), 20, 'late');
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
  expect(await asked).not.toBe('late');
  expect(await answerWithin(new Promise(() => undefined), 20, 'late')).toBe('late');
});
