/*
 * Runs the hooks for language models and for whisper against a fake service, covering the list,
 * deletion, pushed progress and the check of the installation.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import type { LocalLLMModelStatus } from '../../../shared/bridge/reasoningRecords.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { useLocalModels } from './useLocalModels.ts';
import { useWhisper } from './useWhisper.ts';

test('language models are listed by provider, and again after each change', async () => {
  // The provider is read from the id: two of these belong to 'gemma' and one to 'qwen3.5'.
  const ids = ['gemma-4-e4b', 'qwen3.5-4b', 'gemma-4-1b'];
  const service = fakeService({
    modelGetAll: () => ids.map((id) => ({ id }) as LocalLLMModelStatus),
    modelDelete: (id) => {
      if (id === 'locked') throw new Error('File in use');
      // Changes the same array that modelGetAll reads, so the shorter list appears only if the
      // hook asks again after a deletion.
      ids.splice(ids.indexOf(id), 1);
      return { success: true };
    },
  });
  onTestFinished(service.stop);
  const { result } = renderHook(useLocalModels);
  const shown = () =>
    Object.entries(result.current.modelsByProvider).map(([provider, models]) => [provider, models.length]);
  await waitFor(() =>
    expect(shown()).toEqual([
      ['gemma', 2],
      ['qwen3.5', 1],
    ]),
  );
  await act(() => result.current.deleteModel('gemma-4-1b'));
  expect(result.current.models).toHaveLength(2);
  // A failed deletion has to reach the caller as a rejection and also stay in the hook's `error`,
  // there with a sentence in front.
  await act(() => expect(result.current.deleteModel('locked')).rejects.toThrow('File in use'));
  expect(result.current.error).toBe('Failed to delete model: File in use');

  const progress = { modelId: 'qwen3.5-4b', progress: 30, downloadedSize: 3, totalSize: 10 };
  // Progress arrives as a pushed event, with no call from the hook, and is found again by its
  // model id.
  act(() => service.push('onModelDownloadProgress', progress));
  expect(result.current.getModelProgress('qwen3.5-4b')).toEqual(progress);
});

// Being installed is not enough: a server that does not work counts as absent.
test.each([
  [{ installed: true, working: true }, true],
  [{ installed: true, working: false }, false],
])('a whisper server that is %j counts as there: %s', async (answer, isThere) => {
  const service = fakeService({ checkWhisperInstallation: () => answer });
  onTestFinished(service.stop);
  const { result } = renderHook(useWhisper);
  // The check is already under way at the first render, so a view need not show whisper as missing
  // before the answer is there.
  expect(result.current.checkingWhisper).toBe(true);
  await waitFor(() => expect(result.current.checkingWhisper).toBe(false));
  expect(result.current.whisperInstalled).toBe(isThere);
});
