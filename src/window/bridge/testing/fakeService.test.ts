/*
 * Checks through the real bridge that the fake service pushes, answers and records calls.
 */
import { expect, test, vi } from 'vitest';
import { bridge } from '../index.ts';
import { fakeService } from './fakeService.ts';

test('answers, pushes and remembers what a test expects of the service', async () => {
  const service = fakeService({ getFileSize: (path) => path.length });
  const heard = vi.fn();
  bridge.onPreviewText(heard);
  service.push('onPreviewText', 'hello');
  expect(heard).toHaveBeenCalledWith('hello');
  expect(await bridge.getFileSize('a.wav')).toBe(5);
  // This member was given no answer, so the call resolves with the refusal instead of rejecting,
  // and it is recorded all the same.
  expect(await bridge.hideDictationPreview()).toMatchObject({ success: false });
  expect(service.calls).toEqual([['getFileSize', 'a.wav'], ['hideDictationPreview']]);
  service.stop();
});
