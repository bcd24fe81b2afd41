import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SECRET_SLOTS, type SecretSlot } from '../../shared/config/secretSlots.ts';
import { setResolvedLLMConfig } from './languageModelActions.ts';
import { KEYS_CHANGED_ENTRY } from './secretKeys.ts';
import { openSettings } from './testing/testSettings.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const holding = (...slots: SecretSlot[]) =>
  Object.fromEntries(SECRET_SLOTS.map(({ base }) => [base, slots.includes(base)])) as Record<
    SecretSlot,
    boolean
  >;
const saved = { success: true } as const;
const fileSaved = { success: true, path: '/settings' } as const;

function countKeyChanges() {
  const listener = vi.fn();
  addEventListener('api-key-changed', listener);
  onTestFinished(() => removeEventListener('api-key-changed', listener));
  return listener;
}

test('a key typed letter by letter reaches the service once, and the window never shows or stores it', async () => {
  const { settings, service } = openSettings(
    {},
    { saveGroqKey: () => saved, saveAllKeysToEnv: () => fileSaved },
  );
  const shown = new Set<string>();
  for (const length of [1, 2, 3, 4]) {
    settings.state.setGroqApiKey('gsk-'.slice(0, length));
    shown.add(settings.state.groqApiKey);
    await vi.advanceTimersByTimeAsync(100);
  }
  await vi.advanceTimersByTimeAsync(149);
  expect(service.calls).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(service.calls).toEqual([['saveGroqKey', 'gsk-']]);
  await vi.advanceTimersByTimeAsync(750);
  expect(service.calls).toEqual([['saveGroqKey', 'gsk-'], ['saveAllKeysToEnv']]);
  expect([...shown]).toEqual(['orvane-saved-key:groq']);
  expect(Object.keys(localStorage)).toEqual([KEYS_CHANGED_ENTRY]);
});

test('a page that saves back what it shows changes nothing', async () => {
  const { settings, service } = openSettings();
  const keyChanged = countKeyChanges();
  settings.state.setOpenaiApiKey('orvane-saved-key:openai');
  settings.state.setOpenaiApiKey('orvane-saved-key:unknown');
  await vi.runAllTimersAsync();
  expect([settings.state.openaiApiKey, service.calls, keyChanged.mock.calls]).toEqual(['', [], []]);
});

test('blanks empty the field, and the service gets the text as typed', async () => {
  const { settings, service } = openSettings({}, { saveXaiKey: () => saved });
  settings.state.setXaiApiKey('  ');
  expect(settings.state.xaiApiKey).toBe('');
  await vi.advanceTimersByTimeAsync(250);
  expect(service.calls).toEqual([['saveXaiKey', '  ']]);
});

test('a request can wait for the keys typed a moment ago', async () => {
  let finish = () => {};
  const { settings } = openSettings(
    {},
    {
      saveOpenAIKey: () => new Promise((resolve) => (finish = () => resolve(saved))),
      saveGroqKey: () => saved,
    },
  );
  settings.state.setOpenaiApiKey('sk-1');
  settings.state.setGroqApiKey('gsk-1');
  const flushed = vi.fn();
  const flush = settings.secretKeys.flush().then(flushed);
  await vi.advanceTimersByTimeAsync(0);
  expect(flushed).not.toHaveBeenCalled();
  finish();
  await flush;
  await settings.secretKeys.flush();
});

test('a key can be taken over from another slot; without one the field ends empty', async () => {
  const { settings, service } = openSettings(
    {},
    {
      copySecretKey: (from) => ({ success: true, saved: from === 'cleanup-custom' }),
      getSecretKeyStatus: () => holding('cleanup-custom', 'translation-custom'),
      getCortiClientId: () => '',
    },
  );
  settings.state.setTranslationCustomApiKey('orvane-saved-key:cleanup-custom');
  settings.state.setChatAgentCustomApiKey('orvane-saved-key:note-formatting-custom');
  expect(settings.state.chatAgentCustomApiKey).toBe('orvane-saved-key:chat-agent-custom');
  await vi.advanceTimersByTimeAsync(0);
  expect(service.calls.slice(0, 2)).toEqual([
    ['copySecretKey', 'cleanup-custom', 'translation-custom'],
    ['copySecretKey', 'note-formatting-custom', 'chat-agent-custom'],
  ]);
  await vi.advanceTimersByTimeAsync(100);
  expect(settings.state).toMatchObject({
    translationCustomApiKey: 'orvane-saved-key:translation-custom',
    chatAgentCustomApiKey: '',
  });
});

test("an endpoint's key is shown with the host that it was entered for, also where it is copied to", async () => {
  const { settings, service } = openSettings(
    {},
    { saveCleanupCustomKey: () => saved, copySecretKey: () => ({ success: true, saved: true }) },
  );
  const server = { mode: 'self-hosted', remoteUrl: 'http://one.local/v1', customApiKey: 'secret' } as const;
  setResolvedLLMConfig(settings, 'dictationCleanup', server);
  settings.state.setTranslationCustomApiKey(settings.state.cleanupCustomApiKey);
  expect(settings.state).toMatchObject({
    cleanupCustomApiKey: 'orvane-saved-key:cleanup-custom@one.local',
    translationCustomApiKey: 'orvane-saved-key:translation-custom@one.local',
  });
  await settings.secretKeys.flush();
  expect(service.calls).toContainEqual(['saveCleanupCustomKey', 'secret', 'http://one.local/v1']);
});

test('after a failed write the field shows what the service holds', async () => {
  const { settings, log } = openSettings(
    {},
    {
      saveDeepgramKey: () => {
        throw new Error('keychain locked');
      },
      getSecretKeyStatus: () => holding('openai'),
      getCortiClientId: () => '',
    },
  );
  settings.state.setDeepgramApiKey('dg-1');
  await vi.advanceTimersByTimeAsync(300);
  expect(settings.state).toMatchObject({ deepgramApiKey: '', openaiApiKey: 'orvane-saved-key:openai' });
  expect(log.warn).toHaveBeenCalledWith(
    'Failed to persist secret',
    { provider: 'deepgramApiKey', error: 'keychain locked' },
    'settings',
  );
});

test('a look at the saved keys leaves alone what is being typed', async () => {
  const { settings } = openSettings(
    {},
    { getSecretKeyStatus: () => holding('corti'), getCortiClientId: () => 'client-1' },
  );
  settings.state.setOpenaiApiKey('sk-1');
  await settings.secretKeys.refresh();
  expect(settings.state).toMatchObject({
    openaiApiKey: 'orvane-saved-key:openai',
    cortiApiKey: 'orvane-saved-key:corti',
    cortiClientId: 'client-1',
  });
});
