import type { TFunction } from 'i18next';
import { parseHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import { getValidationMessage } from '../../shared/hotkeys/hotkeyValidator.ts';
import { normalizeHotkey } from '../../shared/hotkeys/normalizeHotkey.ts';
import { bridge } from '../bridge/index.ts';

/**
 * Why a slot cannot have this hotkey, ready to show; null when it can. `otherSlots` gives the list of each other slot
 * under the translation key of the slot's title.
 */
export function validateHotkeyForSlot(
  hotkey: string,
  otherSlots: Readonly<Record<string, string>>,
  t: TFunction,
): string | null {
  const platform = bridge.getPlatform();
  const message = getValidationMessage(hotkey, platform, t);
  if (message !== null) return message;
  const keys = normalizeHotkey(hotkey, platform);
  const holder = Object.entries(otherSlots).find(([, list]) =>
    parseHotkeyList(list).some((held) => normalizeHotkey(held, platform) === keys),
  );
  return holder ? t('hotkey.errors.slotConflict', { slot: t(holder[0]) }) : null;
}
