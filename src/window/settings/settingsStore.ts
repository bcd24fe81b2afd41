import { create } from 'zustand';
import { isSavedKeyPlaceholder, SECRET_SLOTS, savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';
import { PROMPT_KIND_LIST, type SettingsState } from './settingsState.ts';
import { loadSettings, type SettingKey, settingTable } from './table/index.ts';
import type { Setting } from './table/setting.ts';

const entry = (key: string) => localStorage.getItem(key);
const setterName = (key: string) => `set${key.charAt(0).toUpperCase()}${key.slice(1)}`;

function createState(set: (change: Partial<SettingsState>) => void, get: () => SettingsState): SettingsState {
  const keep = (key: SettingKey, value: unknown) => {
    const row = settingTable[key] as Setting<unknown>;
    const accepted = row.accept ? row.accept(value) : value;
    localStorage.setItem(key, row.write(accepted));
    set({ [key]: accepted });
  };
  const stored = loadSettings(entry);
  const plainSetters = Object.keys(settingTable).map((key) => [
    setterName(key),
    (value: unknown) => keep(key as SettingKey, value),
  ]);
  const secrets = SECRET_SLOTS.map((slot) => [slot.storeKey, '']);
  const secretSetters = SECRET_SLOTS.map((slot) => [
    setterName(slot.storeKey),
    (value: string) =>
      set({
        [slot.storeKey]: value.trim() || isSavedKeyPlaceholder(value) ? savedKeyPlaceholder(slot.base) : '',
      }),
  ]);
  return {
    ...stored,
    ...Object.fromEntries([...plainSetters, ...secrets, ...secretSetters]),
    cortiClientId: '',
    activeDictationKey: null,
    dictationAgentVisionMode: 'providers',
    gcalConnected: stored.gcalAccounts.length > 0,
    gcalEmail: stored.gcalAccounts[0]?.email ?? '',
    mcalConnected: stored.mcalAccounts.length > 0,
    customPrompts: Object.fromEntries(
      PROMPT_KIND_LIST.map((kind) => [kind, entry(`customPrompt.${kind}`) ?? '']),
    ) as SettingsState['customPrompts'],
    setCortiClientId: (cortiClientId) => set({ cortiClientId }),
    setVoiceAgentKey: async (hotkeys) => {
      keep('voiceAgentKey', hotkeys);
      return true;
    },
    setTranslationKey: async (hotkeys) => {
      keep('translationKey', hotkeys);
      return true;
    },
    setSelectedMicDevice: (deviceId, label) => {
      keep('selectedMicDeviceLabel', label);
      keep('selectedMicDeviceId', deviceId);
    },
    setCustomPrompt: (kind, prompt) => {
      localStorage.setItem(`customPrompt.${kind}`, prompt);
      set({ customPrompts: { ...get().customPrompts, [kind]: prompt } });
    },
  };
}

export const useSettingsStore = create<SettingsState>()(createState);
export const getSettings = useSettingsStore.getState;
