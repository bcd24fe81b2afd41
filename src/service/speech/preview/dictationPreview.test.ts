import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { InputState } from '../../windows/inputState.ts';
import { TranscriptionPreviews } from '../../windows/transcriptionPreviews.ts';
import type { OnlineStreamCallbacks } from '../sherpa/onlineTranscriptionStream.ts';
import { VoiceActivitySettings } from '../voiceActivitySettings.ts';
import { createDictationPreview } from './dictationPreview.ts';
import type { PreviewNeeds } from './previewListener.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const SPEECH = new Uint8Array(1600).fill(0x20);
const WHISPER = { provider: 'whisper', model: 'base' };
const ONLINE = { provider: 'nvidia', model: 'online' };

function start() {
  const { hub, call, pushed } = fakeHub();
  const input = new InputState();
  const window = { visible: true } as ShellWindow;
  const pill = { window, showDictationPanel: () => undefined, enforceMainWindowOnTop: () => undefined };
  const transcribe = vi.fn<PreviewNeeds['whisper']['transcribeLocalWhisper']>(async () => ({
    success: true,
    text: ' piece ',
  }));
  const stream = {
    sendPcm16: vi.fn(),
    abort: vi.fn(),
    finish: async () => ({ text: 'whole', truncated: false }),
  };
  const online: OnlineStreamCallbacks = {};
  createDictationPreview(hub, {
    previews: new TranscriptionPreviews({ pill, input, push: hub.push, agentPill: () => window }),
    whisper: { transcribeLocalWhisper: transcribe },
    parakeet: {
      supportsOnlineStreaming: (model) => model === 'online',
      transcribeLocalParakeet: async () => ({ success: true, text: 'piece' }),
      createOnlineStream: async (_model, callbacks) => Object.assign(online, callbacks) && stream,
    },
    voiceActivity: new VoiceActivitySettings(),
    logger: silentLogger,
  });
  const hear = async (chunk: Uint8Array) => {
    call('sendDictationPreviewAudio', chunk);
    await vi.advanceTimersByTimeAsync(1500);
  };
  return { call, pushed, input, transcribe, stream, online, hear };
}

it('appends what each loud piece says, holds it at the stop and ends with the result', async () => {
  const { call, pushed, hear, transcribe } = start();
  await call('startDictationPreview', WHISPER);
  await hear(new Uint8Array(1600));
  await hear(SPEECH);
  expect(await call('stopDictationPreview', { showCleanup: true })).toEqual({
    success: true,
    streamed: false,
    text: '',
  });
  await hear(SPEECH);
  call('completeDictationPreview', { text: 'Piece.' });
  expect(transcribe.mock.calls.map(([wav]) => (wav as Uint8Array).length)).toEqual([44 + SPEECH.length]);
  expect(pushed).toEqual([
    ['onPreviewText', ''],
    ['onPreviewAppend', 'piece'],
    ['onPreviewHold', { showCleanup: true }],
    ['onPreviewResult', { text: 'Piece.' }],
  ]);
});

it('shows nothing late of a dictation that was dismissed', async () => {
  const { call, pushed, hear, transcribe } = start();
  const slow = deferred<{ success: true; text: string }>();
  transcribe.mockReturnValue(slow.promise);
  await call('startDictationPreview', WHISPER);
  await hear(SPEECH);
  call('dismissDictationPreview');
  slow.resolve({ success: true, text: 'late' });
  await hear(SPEECH);
  call('completeDictationPreview', { text: 'Late.' });
  expect(pushed).toEqual([['onPreviewText', ''], ['onPreviewHide'], ['onPreviewHide']]);
});

it.each([true, false])(
  "vouches for an unseen stream's text only when the window sent all its sound: %s",
  async (flushed) => {
    const { call, pushed, stream, online } = start();
    const starting = call('startDictationPreview', { ...ONLINE, display: false });
    call('sendDictationPreviewAudio', SPEECH);
    await starting;
    online.onUpdate?.('who');
    expect(await call('stopDictationPreview', { flushed })).toEqual({
      success: true,
      streamed: flushed,
      text: 'whole',
    });
    expect([stream.sendPcm16.mock.calls, pushed]).toEqual([[[SPEECH]], []]);
  },
);

it('goes on piece by piece when the stream breaks, and then vouches for nothing', async () => {
  const { call, pushed, online, hear } = start();
  await call('startDictationPreview', ONLINE);
  online.onError?.(new Error('gone'));
  await hear(SPEECH);
  expect([pushed.at(-1), await call('stopDictationPreview')]).toMatchObject([
    ['onPreviewAppend', 'piece'],
    { streamed: false },
  ]);
});

it.each([
  [{}, 1],
  [{ assistantPanelOpen: true }, 2],
  [{ assistantPanelOpen: true, inputKind: 'translation' as const }, 1],
  [{ onboardingActive: true }, 0],
])('with %j a text goes to %i windows', (facts, windows) => {
  const { call, pushed, input } = start();
  input.change(facts);
  call('updateDictationPreview', 'live');
  expect(pushed).toHaveLength(windows);
});
