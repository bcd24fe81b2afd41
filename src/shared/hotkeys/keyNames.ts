import type { Platform } from '../platform.ts';
import type { Translate } from '../translate.ts';
import type { HotkeySlot } from './hotkeyClasses.ts';
import { formatHotkeyLabelForPlatform } from './hotkeyLabels.ts';

/** What the user's language calls a key. Letters, digits and the like keep their names. */
export function localKeyName(name: string, t: Translate): string {
  const [, side, key] = /^(Left|Right) (.+)$/.exec(name) ?? [];
  if (key) return t(`keyNames.onThe${side}`, { key: localKeyName(key, t) });
  const [, button, number] = /^Mouse (Button )?(\d)$/.exec(name) ?? [];
  if (number) return t(button ? 'keyNames.mouseButton' : 'keyNames.mouse', { number });
  const path = `keyNames.keys.${name.replace(/\W/g, '')}`;
  const text = /^\w{2}/.test(name) ? t(path) : path;
  return text === path ? name : text;
}

/** As this machine's keyboard names it. */
export const localHotkeyLabel = (hotkey: string, platform: Platform, t: Translate): string =>
  formatHotkeyLabelForPlatform(hotkey, platform)
    .split('+')
    .map((name) => localKeyName(name, t))
    .join('+');

/** The texts that name what a hotkey is for. */
export const HOTKEY_SLOT_TITLES: Readonly<Record<HotkeySlot, string>> = {
  dictation: 'settingsPage.general.hotkey.title',
  voiceAgent: 'settingsPage.general.voiceAgentHotkey.title',
  translation: 'settingsPage.general.translationHotkey.title',
  meeting: 'settingsPage.general.meetingHotkey.title',
  cancel: 'app.buttons.cancelRecording',
};
