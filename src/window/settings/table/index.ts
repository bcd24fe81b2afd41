import { appearance, calendars, meetings, notes, notifications, user } from './application.ts';
import { delivery, hotkeys, microphone, retention } from './dictation.ts';
import { assistantModels, cleanupModel, noteModels, translationModels } from './languageModels.ts';
import type { ReadEntry, Setting, ValueOf } from './setting.ts';
import { dictationSpeech, meetingSpeech, uploadSpeech } from './speechRecognition.ts';
import { voiceActivity } from './voiceActivity.ts';

/** Every setting that is kept, one row each. A setting's name is also its key in the storage. */
const settingTable = {
  ...dictationSpeech,
  ...meetingSpeech,
  ...uploadSpeech,
  ...cleanupModel,
  ...assistantModels,
  ...noteModels,
  ...translationModels,
  ...hotkeys,
  ...microphone,
  ...delivery,
  ...retention,
  ...appearance,
  ...notifications,
  ...calendars,
  ...meetings,
  ...voiceActivity,
  ...notes,
  ...user,
};

type SettingTable = typeof settingTable;
export type SettingKey = keyof SettingTable;
export type StoredSettings = { readonly [Key in SettingKey]: ValueOf<SettingTable[Key]> };

export const SETTING_KEYS = Object.keys(settingTable) as SettingKey[];
export const isSettingKey = (key: string): key is SettingKey => Object.hasOwn(settingTable, key);

/** The row of a setting whose type is not known where it is needed. */
export const rowOf = (key: SettingKey) => settingTable[key] as Setting<unknown>;

/** The valid value that a stored text stands for; undefined when it stands for none. */
export function readStored(key: SettingKey, stored: string): unknown {
  const { read, accept } = rowOf(key);
  const value = read(stored);
  return value === undefined || !accept ? value : accept(value);
}

function loadSetting(key: SettingKey, entry: ReadEntry): unknown {
  const stored = entry(key);
  const { fallback } = rowOf(key);
  const value = stored === null ? undefined : readStored(key, stored);
  return value ?? (typeof fallback === 'function' ? fallback(entry) : fallback);
}

/** What the table gives for the entries as they are now. */
export const loadSettings = (entry: ReadEntry): StoredSettings =>
  Object.fromEntries(SETTING_KEYS.map((key) => [key, loadSetting(key, entry)])) as StoredSettings;
