import { act, renderHook, screen, waitFor } from '@testing-library/react';
import { I18nextProvider } from 'react-i18next';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalModelDownloadStatus } from '../../../shared/bridge/localSpeechRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { ToastProvider } from '../../ui/kit/toasts/index.ts';
import { getSettings, i18n, setStringSetting } from '../index.ts';
import { LOCAL_MODELS_CHANGED_EVENT } from './modelDownloads.ts';
import type { ModelType } from './modelKinds.ts';
import { useModelDownload } from './useModelDownload.ts';

const running = (change: Partial<LocalModelDownloadStatus>): LocalModelDownloadStatus => ({
  modelType: 'whisper',
  modelId: 'base',
  phase: 'downloading',
  progress: 40,
  downloadedBytes: 4,
  totalBytes: 10,
  sequence: 5,
  ...change,
});

/** A request whose answer a test gives when it wants. */
function heldRequest() {
  let settle: (result: IpcResult) => void = () => undefined;
  const promise = new Promise<IpcResult>((resolve) => {
    settle = resolve;
  });
  return {
    ask: () => promise as Promise<never>,
    answer: (result: IpcResult) => act(async () => settle(result)),
  };
}

async function openView(modelType: ModelType, answers: Parameters<typeof fakeService>[0] = {}) {
  const service = fakeService({ modelGetActiveDownloads: () => [], ...answers });
  onTestFinished(service.stop);
  const view = { showAlertDialog: vi.fn(), onDownloadComplete: vi.fn(), onModelsCleared: vi.fn() };
  const changed = vi.fn();
  window.addEventListener(LOCAL_MODELS_CHANGED_EVENT, changed);
  onTestFinished(() => window.removeEventListener(LOCAL_MODELS_CHANGED_EVENT, changed));
  const { result } = renderHook(() => useModelDownload({ modelType, ...view }), {
    wrapper: ({ children }) => (
      <I18nextProvider i18n={i18n}>
        <ToastProvider>{children}</ToastProvider>
      </I18nextProvider>
    ),
  });
  await act(async () => undefined);
  const asked = (member: string) => service.calls.filter(([name]) => name === member).length;
  return { service, ...view, changed, result, asked };
}

test('a failure that is both pushed and answered is told once', async () => {
  const { ask, answer } = heldRequest();
  const view = await openView('whisper', { downloadWhisperModel: ask });
  act(() => void view.result.current.downloadModel('base'));
  expect(view.result.current).toMatchObject({
    downloadingModel: 'base',
    downloadProgress: { percentage: 0 },
  });

  const failure = { error: 'HTTP 503', code: 'DOWNLOAD_FAILED' };
  act(() =>
    view.service.push('onWhisperDownloadProgress', { type: 'error', model: 'base', ...failure, sequence: 3 }),
  );
  expect(view.showAlertDialog).not.toHaveBeenCalled();
  expect(view.result.current.isDownloading).toBe(true);
  await answer({ success: false, ...failure });
  const description = 'Server error (HTTP 503). Please try again later.';
  expect(view.showAlertDialog.mock.calls).toEqual([
    [{ title: 'Download Failed', description: `Whisper Base: ${description}` }],
  ]);
  expect(view.result.current).toMatchObject({ isDownloading: false, downloadError: description });
  expect(view.onDownloadComplete).toHaveBeenCalledOnce();
  expect(view.changed).not.toHaveBeenCalled();
});

test('a finished model is selected before the view reads its models again', async () => {
  const view = await openView('llm', { modelDownload: () => ({ success: true }) });
  const order: string[] = [];
  view.changed.mockImplementation(() => order.push('changed'));
  view.onDownloadComplete.mockImplementation(() => {
    order.push('read');
    throw new Error('a view that fails keeps no download alive');
  });
  await act(() => view.result.current.downloadModel('gemma', (model) => order.push(model)));
  expect(order).toEqual(['changed', 'gemma', 'read']);
  expect(view.result.current.isDownloading).toBe(false);
});

test('a view that opens later shows what runs, in the newest state that it heard', async () => {
  const view = await openView('whisper', {
    modelGetActiveDownloads: () => [running({ modelType: 'llm', modelId: 'gemma' }), running({})],
  });
  const { result, service } = view;
  expect([...result.current.downloads.values()]).toEqual([running({})]);

  const push = (sequence: number, percentage: number) =>
    act(() => {
      vi.setSystemTime(Date.now() + 100);
      service.push('onWhisperDownloadProgress', { type: 'progress', model: 'base', percentage, sequence });
    });
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  push(7, 60);
  push(6, 50);
  push(0, 10);
  expect(result.current.downloadProgress.percentage).toBe(60);
  act(() =>
    service.push('onWhisperDownloadProgress', {
      type: 'progress',
      model: 'base',
      percentage: 61,
      sequence: 8,
    }),
  );
  expect(result.current.downloadProgress.percentage).toBe(60);

  await act(async () =>
    service.push('onWhisperDownloadProgress', { type: 'complete', model: 'base', sequence: 9 }),
  );
  push(8, 99);
  expect(result.current.isDownloading).toBe(false);
  expect(view.changed).toHaveBeenCalledOnce();
});

test.each<[ModelType, 'downloadWhisperModel' | 'modelDownload', requests: number]>([
  ['whisper', 'downloadWhisperModel', 1],
  ['llm', 'modelDownload', 2],
])('of two %s models started together, %s is asked %i times', async (modelType, member, requests) => {
  const { ask } = heldRequest();
  const { result, asked, showAlertDialog } = await openView(modelType, { [member]: ask });
  act(() => void result.current.downloadModel('one'));
  act(() => void result.current.downloadModel('two'));
  expect(asked(member)).toBe(requests);
  expect(showAlertDialog.mock.calls.map(([{ title }]) => title)).toEqual(
    requests === 1 ? ['Download in Progress'] : [],
  );
});

test('a download that somebody else runs is followed to its end, whenever that comes', async () => {
  const refused = { success: false, code: 'DOWNLOAD_IN_PROGRESS' };
  const followed = await openView('llm', {
    modelDownload: () => refused,
    modelGetActiveDownloads: () => [running({ modelType: 'llm', modelId: 'gemma' })],
  });
  await act(async () => undefined);
  await act(() => followed.result.current.downloadModel('gemma'));
  expect(followed.result.current.downloads.get('gemma')?.progress).toBe(40);
  const failed = { type: 'error', modelId: 'gemma', error: 'HTTP 429', sequence: 9 } as const;
  await act(async () => followed.service.push('onModelDownloadProgress', failed));
  expect(followed.result.current.isDownloading).toBe(false);
  expect(followed.showAlertDialog.mock.calls.map(([{ title }]) => title)).toEqual([
    'Download in Progress',
    'Download Failed',
  ]);

  followed.service.stop();
  const { ask, answer } = heldRequest();
  const ended = await openView('llm', { modelDownload: ask });
  act(() => void ended.result.current.downloadModel('gemma'));
  act(() => ended.service.push('onModelDownloadProgress', failed));
  await answer(refused);
  await waitFor(() => expect(ended.result.current.isDownloading).toBe(false));
  expect(ended.showAlertDialog.mock.calls.map(([{ title }]) => title)).toEqual(['Download Failed']);
});

test('a model that waits for the next start says so', async () => {
  const answer = { success: true, needsRestart: true };
  const view = await openView('whisper', { downloadWhisperModel: () => answer as never });
  await act(() => view.result.current.downloadModel('base'));
  expect(view.showAlertDialog).toHaveBeenCalledWith(
    expect.objectContaining({ title: 'Restart Orvane to use it' }),
  );
});

test('what the user cancels is no failure', async () => {
  const { ask, answer } = heldRequest();
  const view = await openView('whisper', {
    downloadWhisperModel: ask,
    cancelWhisperDownload: () => ({ success: true }),
  });
  act(() => void view.result.current.downloadModel('base'));
  await act(() => view.result.current.cancelDownload());
  await act(() => view.result.current.cancelDownload());
  expect(view.asked('cancelWhisperDownload')).toBe(1);
  expect(view.result.current.isCancelling).toBe(true);
  expect(screen.getByText('The download has been cancelled.')).toBeDefined();
  await answer({ success: false, error: 'Download interrupted by user', code: 'DOWNLOAD_CANCELLED' });
  expect(view.result.current).toMatchObject({
    isDownloading: false,
    isCancelling: false,
    downloadError: null,
  });
  expect(view.showAlertDialog).not.toHaveBeenCalled();
});

test('a model that is being unpacked, or that nobody downloads, cannot be cancelled', async () => {
  const { result, asked } = await openView('parakeet', {
    modelGetActiveDownloads: () => [running({ modelType: 'parakeet', phase: 'installing' })],
  });
  expect(result.current.isInstalling).toBe(true);
  await act(() => result.current.cancelDownload());
  await act(() => result.current.cancelDownload('other'));
  expect(asked('cancelParakeetDownload')).toBe(0);
});

test('only a language model that is gone is forgotten by the settings', async () => {
  const answers = [{ success: false, error: 'File in use' }, { success: true }];
  const view = await openView('llm', { modelDelete: () => answers.shift() ?? { success: false } });
  setStringSetting('cleanupModel', 'gemma');
  setStringSetting('translationModel', 'qwen');
  const onComplete = vi.fn();
  await act(() => view.result.current.deleteModel('gemma', onComplete));
  expect(view.showAlertDialog).toHaveBeenCalledWith({
    title: 'Delete Failed',
    description: 'Failed to delete model: File in use',
  });
  expect(getSettings().cleanupModel).toBe('gemma');
  expect(onComplete).not.toHaveBeenCalled();

  await act(() => view.result.current.deleteModel('gemma', onComplete));
  expect(getSettings()).toMatchObject({ cleanupModel: '', translationModel: 'qwen' });
  expect(onComplete).toHaveBeenCalledOnce();
  expect(view.changed).toHaveBeenCalledOnce();
});

test('a deleted speech model tells the space that it freed', async () => {
  const { result } = await openView('whisper', {
    deleteWhisperModel: (model) => ({ success: true, model, deleted: true, freed_mb: 142 }),
  });
  await act(() => result.current.deleteModel('base'));
  expect(screen.getByText('Model deleted successfully! Freed 142MB of disk space.')).toBeDefined();
});
