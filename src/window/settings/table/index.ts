import { appearance, calendars, meetings, notes, notifications, user } from './application.ts';
import { delivery, hotkeys, microphone, retention } from './dictation.ts';
import { assistantModels, cleanupModel, noteModels, translationModels } from './languageModels.ts';
import type { ReadEntry, Setting, ValueOf } from './setting.ts';
import { dictationSpeech, meetingSpeech, uploadSpeech } from './speechRecognition.ts';
import { voiceActivity } from './voiceActivity.ts';

/** Every setting that is kept, one row each. A setting's name is also its key in the storage. */
export const settingTable = {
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

export type SettingTable = typeof settingTable;
export type SettingKey = keyof SettingTable;
export type StoredSettings = { readonly [Key in SettingKey]: ValueOf<SettingTable[Key]> };

export const isSettingKey = (key: string): key is SettingKey => Object.hasOwn(settingTable, key);

/** What a row gives for the storage as it is now. */
export function loadSetting<Value>(key: string, row: Setting<Value>, entry: ReadEntry): Value {
  const stored = entry(key);
  const value = stored === null ? undefined : row.read(stored);
  if (value !== undefined) return row.accept ? row.accept(value) : value;
  return typeof row.fallback === 'function'
    ? (row.fallback as (entry: ReadEntry) => Value)(entry)
    : row.fallback;
}

export const loadSettings = (entry: ReadEntry): StoredSettings =>
  Object.fromEntries(
    Object.entries(settingTable).map(([key, row]) => [
      key,
      loadSetting<unknown>(key, row as Setting<unknown>, entry),
    ]),
  ) as StoredSettings;
