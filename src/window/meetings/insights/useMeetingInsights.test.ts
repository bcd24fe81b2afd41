import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { reasoningService } from '../../reasoning/reasoning.ts';
import { useSettingsStore } from '../../settings/index.ts';
import {
  followFinalTranscripts,
  type MeetingInsightsOptions,
  useMeetingInsights,
} from './useMeetingInsights.ts';

type Change = Partial<MeetingInsightsOptions>;

const ask = vi.spyOn(reasoningService, 'processText');
let noteId = 0;

function show(first: Change = {}) {
  const options: MeetingInsightsOptions = {
    noteId,
    noteTitle: '',
    turns: [{ start: 0, end: 1, text: 'Hello', speakerKey: 'you' }],
    nameOf: () => 'You',
    hash: 'now',
    storedHash: undefined,
    isRecording: false,
    hasAudio: true,
    reprocessState: null,
    reprocessing: false,
    save: async () => undefined,
  };
  return renderHook((change: Change) => useMeetingInsights({ ...options, ...change }), {
    initialProps: first,
  });
}

async function wait(): Promise<void> {
  await act(() => vi.advanceTimersByTimeAsync(3000));
  await act(() => vi.dynamicImportSettled());
}

beforeEach(() => {
  noteId++;
  vi.useFakeTimers();
  ask.mockReset().mockRejectedValue(new Error('The model is away'));
  useSettingsStore.setState({ noteFormattingMode: 'local', noteFormattingModel: 'writer' });
});
afterEach(() => vi.useRealTimers());

test.each<[string, Change[], number]>([
  ['an old meeting is opened', [{}], 0],
  ['a pass ends', [{ reprocessing: true }, { reprocessState: 'failed' }], 1],
  [
    'a recording leaves no audio',
    [{ isRecording: true, hasAudio: null }, { hasAudio: null }, { hasAudio: false }],
    1,
  ],
  ['a recording leaves audio for a pass', [{ isRecording: true, hasAudio: null }, {}], 0],
  [
    'the words change while it records or is rebuilt',
    [
      { storedHash: 'old', isRecording: true },
      { storedHash: 'old', reprocessing: true },
    ],
    0,
  ],
  ['the words have changed, and the model fails', [{ storedHash: 'old' }, { storedHash: 'old' }], 1],
  ['the words change twice', [{ storedHash: 'old' }, { storedHash: 'old', hash: 'later' }], 2],
])(
  'when %s, the model is asked by itself as often as it should be',
  async (_story, [first, ...changes], requests) => {
    const page = show(first);
    await wait();
    for (const change of changes) {
      page.rerender(change);
      await wait();
    }
    expect(ask).toHaveBeenCalledTimes(requests);
  },
);

test('whoever was elsewhere while a pass ended finds the model asked when he comes to that meeting', async () => {
  const service = fakeService({});
  onTestFinished(service.stop);
  onTestFinished(followFinalTranscripts());
  service.push('onMeetingReprocessState', { noteId, state: 'done' });
  const asked: number[] = [];
  // One whose pass has changed nothing keeps what it has
  for (const visit of [{ storedHash: 'now' }, {}, {}]) {
    const page = show(visit);
    await wait();
    page.unmount();
    asked.push(ask.mock.calls.length);
  }
  expect(asked).toEqual([0, 1, 1]);
});

test('a page that is opened during a request joins it, and is busy until it ends', async () => {
  ask.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 1000, '{"questions":["Why?"]}')));
  const first = show();
  act(() => void first.result.current.generate());
  first.unmount();
  const { result } = show();
  expect(result.current.generating).toBe(true);
  const outcome = result.current.generate();
  await wait();
  await wait();
  expect([await outcome, result.current.generating, ask.mock.calls.length]).toEqual([true, false, 1]);
});
