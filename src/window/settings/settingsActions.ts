import type { HotkeyUpdateResult } from '../../shared/bridge/hotkeys.ts';
import { SECRET_SLOT_BY_STORE_KEY, type SecretStoreKey } from '../../shared/config/secretSlots.ts';
import {
  setCloudReasoningForAllScopes,
  setCloudTranscriptionForAllScopes,
  switchCloudTranscriptionProvider,
  updateApiKeys,
  updateCleanupSettings,
  updateCustomDictionary,
  updateTranscriptionSettings,
} from './bulkActions.ts';
import type { KeptSettings } from './keptSettings.ts';
import { switchReasoningProvider } from './languageModelActions.ts';
import type { SecretFields, SettersOf, SettingsActions } from './settingsState.ts';
import { SETTING_KEYS, type StoredSettings } from './table/index.ts';

const settersFor = <Key extends string>(keys: readonly Key[], set: (key: Key, value: never) => void) =>
  Object.fromEntries(
    keys.map((key) => [
      `set${key.charAt(0).toUpperCase()}${key.slice(1)}`,
      (value: never) => set(key, value),
    ]),
  );

async function changeHotkey(
  settings: KeptSettings,
  setting: 'voiceAgentKey' | 'translationKey',
  name: string,
  hotkeys: string,
  ask: (hotkeys: string) => Promise<HotkeyUpdateResult>,
): Promise<boolean> {
  const answer = await ask(hotkeys).catch((error: Error) => ({ success: false, message: error.message }));
  if (answer.success) settings.keep({ [setting]: hotkeys });
  else
    settings.log.warn(`Failed to update ${name}`, { hotkey: hotkeys, message: answer.message }, 'settings');
  return answer.success;
}

export function createActions(settings: KeptSettings): SettingsActions {
  const { service, storage, log } = settings;
  const plain = settersFor(SETTING_KEYS, (key, value) =>
    settings.change(key, value),
  ) as SettersOf<StoredSettings>;
  const secret = settersFor(Object.keys(SECRET_SLOT_BY_STORE_KEY) as SecretStoreKey[], (field, value) =>
    settings.secretKeys.set(field, value),
  ) as SettersOf<SecretFields>;
  return {
    ...plain,
    ...secret,
    setCustomTranscriptionApiKey: (key, address) =>
      settings.secretKeys.set('customTranscriptionApiKey', key, address),
    setCortiClientId: (id) => settings.secretKeys.setCortiClientId(id),

    setVoiceAgentKey: (hotkeys) =>
      changeHotkey(settings, 'voiceAgentKey', 'voice agent hotkey', hotkeys, service.updateVoiceAgentHotkey),
    setTranslationKey: (hotkeys) =>
      changeHotkey(
        settings,
        'translationKey',
        'translation hotkey',
        hotkeys,
        service.updateTranslationHotkey,
      ),

    setMicrophoneSelectionMode: (mode) =>
      settings.keep({ microphoneSelectionMode: mode, preferBuiltInMic: mode === 'built-in' }),
    setPreferBuiltInMic: (preferBuiltInMic) =>
      settings.keep({ microphoneSelectionMode: preferBuiltInMic ? 'built-in' : 'system', preferBuiltInMic }),
    setSelectedMicDevice: (selectedMicDeviceId, selectedMicDeviceLabel) =>
      settings.keep({ selectedMicDeviceLabel, selectedMicDeviceId }),

    setDataRetentionEnabled(dataRetentionEnabled) {
      settings.keep({ dataRetentionEnabled });
      const [state, fate] = dataRetentionEnabled ? ['enabled', 'will'] : ['disabled', 'will not'];
      log.info(`Data retention ${state} — transcriptions and audio ${fate} be saved`, undefined, 'settings');
    },

    setCustomPrompt(kind, prompt) {
      storage.setItem(`customPrompt.${kind}`, prompt);
      settings.show({ customPrompts: { ...settings.state.customPrompts, [kind]: prompt } });
    },
    applyCustomDictionaryFromExternal: (customDictionary) => settings.keep({ customDictionary }),
    applySnippetsFromExternal: (snippets) => settings.keep({ snippets }),
    updateChatAgentSettings: ({ chatAgentModel, chatAgentProvider, chatAgentCloudMode }) =>
      settings.keep({ chatAgentModel, chatAgentProvider, chatAgentCloudMode }),

    switchReasoningProvider: (...choice) => switchReasoningProvider(settings, ...choice),
    switchCloudTranscriptionProvider: (...choice) => switchCloudTranscriptionProvider(settings, ...choice),
    updateCustomDictionary: (change) => updateCustomDictionary(settings, change),
    updateTranscriptionSettings: (change) => updateTranscriptionSettings(settings, change),
    setCloudTranscriptionForAllScopes: (change) => setCloudTranscriptionForAllScopes(settings, change),
    updateCleanupSettings: (change) => updateCleanupSettings(settings, change),
    setCloudReasoningForAllScopes: (change) => setCloudReasoningForAllScopes(settings, change),
    updateApiKeys: (change) => updateApiKeys(settings, change),
  };
}
