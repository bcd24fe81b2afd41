import { defaultHotkeyOf, formatHotkeyLabelForPlatform } from '../../shared/hotkeys/hotkeyLabels.ts';
import { parseHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import { bridge } from '../bridge/index.ts';
import { localKeyName } from './keyNames.ts';

export const getDefaultHotkey = (): string => defaultHotkeyOf(bridge.getPlatform());

/** As this machine's keyboard names it. A missing hotkey reads as the default one. */
export const formatHotkeyLabel = (hotkey?: string | null): string =>
  formatHotkeyLabelForPlatform(hotkey?.trim() ? hotkey : getDefaultHotkey(), bridge.getPlatform())
    .split('+')
    .map(localKeyName)
    .join('+');

export function formatHotkeyListLabel(list?: string | null): string {
  const hotkeys = parseHotkeyList(list);
  return hotkeys.length > 0 ? hotkeys.map(formatHotkeyLabel).join(' / ') : formatHotkeyLabel(list);
}
