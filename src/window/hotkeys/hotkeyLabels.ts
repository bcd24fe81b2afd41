import { defaultHotkeyOf } from '../../shared/hotkeys/hotkeyLabels.ts';
import { parseHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import { localHotkeyLabel } from '../../shared/hotkeys/keyNames.ts';
import { bridge } from '../bridge/index.ts';
import { i18n } from '../settings/i18n.ts';

export const getDefaultHotkey = (): string => defaultHotkeyOf(bridge.getPlatform());

/** As this machine's keyboard names it. A missing hotkey reads as the default one. */
export const formatHotkeyLabel = (hotkey?: string | null): string =>
  localHotkeyLabel(hotkey?.trim() ? hotkey : getDefaultHotkey(), bridge.getPlatform(), i18n.t);

export function formatHotkeyListLabel(list?: string | null): string {
  const hotkeys = parseHotkeyList(list);
  return hotkeys.length > 0 ? hotkeys.map(formatHotkeyLabel).join(' / ') : formatHotkeyLabel(list);
}
