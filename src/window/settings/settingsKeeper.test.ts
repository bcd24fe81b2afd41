import { expect, test, vi } from 'vitest';
import { i18n } from './i18n.ts';
import { openSettings } from './testing/testSettings.ts';

const stored = (...keys: string[]) => keys.map((key) => localStorage.getItem(key));

test('a change is stored before anybody hears of it, so another window never sees the older value', () => {
  const { settings } = openSettings();
  const seen: unknown[] = [];
  settings.store.subscribe((state) => seen.push([state.whisperModel, ...stored('whisperModel')]));
  settings.state.setWhisperModel('small');
  expect(seen).toEqual([['small', 'small']]);
});

test('what a setter takes is made valid before it is stored and told', () => {
  const { settings, service } = openSettings();
  settings.state.setMicWarmHoldSeconds(45);
  settings.state.setTranslationTargets(['fr', 'auto', ' ', 'fr', 'es']);
  settings.state.setWhisperVadThreshold(7);
  expect(stored('micWarmHoldSeconds', 'translationTargets', 'whisperVadThreshold')).toEqual([
    '0',
    '["fr","es"]',
    '0.95',
  ]);
  expect(service.calls).toEqual([['setWhisperVadConfig', { threshold: 0.95 }]]);
});

test('both forms of the built-in microphone agree', () => {
  const { settings } = openSettings();
  settings.state.setPreferBuiltInMic(true);
  expect(settings.state).toMatchObject({ microphoneSelectionMode: 'built-in', preferBuiltInMic: true });
  settings.state.setMicrophoneSelectionMode('specific');
  expect(stored('microphoneSelectionMode', 'preferBuiltInMic')).toEqual(['specific', 'false']);
});

test('a microphone and its name change in one step, the name stored first', () => {
  const { settings } = openSettings();
  const changed = vi.fn();
  settings.store.subscribe(changed);
  settings.state.setSelectedMicDevice('id-1', 'Headset');
  expect(Object.entries(localStorage)).toEqual([
    ['selectedMicDeviceLabel', 'Headset'],
    ['selectedMicDeviceId', 'id-1'],
  ]);
  expect(changed).toHaveBeenCalledOnce();
});

test('calendar accounts say whether a calendar is connected', () => {
  const { settings } = openSettings({ mcalAccounts: '[{"email":"m@b.c"}]' });
  settings.state.setGcalAccounts([{ email: 'g@b.c' }]);
  expect(settings.state).toMatchObject({ gcalConnected: true, gcalEmail: 'g@b.c', mcalConnected: true });
  settings.state.setGcalAccounts([]);
  expect(settings.state).toMatchObject({ gcalConnected: false, gcalEmail: '' });
});

test('the service hears of hotkeys and real changes, not of what it said itself', () => {
  const { settings, service } = openSettings({ panelStartPosition: 'center' });
  const { state } = settings;
  state.setDictationKey('F8');
  state.setPanelStartPosition('center');
  state.setPanelStartPosition('bottom-left');
  state.applyCustomDictionaryFromExternal(['Ada']);
  expect(service.calls).toEqual([
    ['notifyHotkeyChanged', 'F8'],
    ['saveDictationKey', 'F8'],
    ['notifyPanelStartPositionChanged', 'bottom-left'],
  ]);
  expect(settings.state.customDictionary).toEqual(['Ada']);
});

test('a hotkey that the service refuses is not taken', async () => {
  const { settings, log } = openSettings(
    { voiceAgentKey: 'F9' },
    { updateVoiceAgentHotkey: (hotkey) => ({ success: hotkey !== 'F1', message: 'F1 is taken' }) },
  );
  expect(await settings.state.setVoiceAgentKey('F1')).toBe(false);
  expect([settings.state.voiceAgentKey, ...stored('voiceAgentKey')]).toEqual(['F9', 'F9']);
  expect(log.warn).toHaveBeenCalledWith(
    'Failed to update voice agent hotkey',
    { hotkey: 'F1', message: 'F1 is taken' },
    'settings',
  );
  expect(await settings.state.setVoiceAgentKey('F7')).toBe(true);
  expect(settings.state.voiceAgentKey).toBe('F7');
});

test('the interface follows its language, and a service that does not hear of it is only logged', async () => {
  const { settings, log } = openSettings(
    { uiLanguage: 'en' },
    {
      setUiLanguage: () => {
        throw new Error('busy');
      },
    },
  );
  settings.state.setUiLanguage('de-AT');
  await expect.poll(() => [settings.state.uiLanguage, i18n.language]).toEqual(['de', 'de']);
  await vi.waitFor(() =>
    expect(log.warn).toHaveBeenCalledWith(
      'Failed to sync UI language to main process',
      { setting: 'uiLanguage', error: 'busy' },
      'settings',
    ),
  );
  settings.state.setUiLanguage('en');
});

test('a prompt of the user stands for its own kind alone', () => {
  const { settings } = openSettings({ 'customPrompt.translate': 'Translate!' });
  settings.state.setCustomPrompt('cleanup', 'Clean!');
  expect(settings.state.customPrompts).toEqual({
    cleanup: 'Clean!',
    dictationAgent: '',
    translate: 'Translate!',
    chatAgent: '',
  });
  expect(stored('customPrompt.cleanup')).toEqual(['Clean!']);
});
