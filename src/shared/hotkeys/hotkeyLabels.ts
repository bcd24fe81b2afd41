import type { Platform } from '../platform.ts';
import { isGlobeLikeHotkey, isMouseButtonHotkey } from './hotkeyClasses.ts';

const LABELS: Readonly<Record<string, string | Record<Platform, string>>> = {
  CommandOrControl: { darwin: 'Cmd', win32: 'Ctrl', linux: 'Ctrl' },
  Command: 'Cmd',
  Control: 'Ctrl',
  Alt: { darwin: 'Option', win32: 'Alt', linux: 'Alt' },
  Super: { darwin: 'Cmd', win32: 'Win', linux: 'Super' },
  Meta: { darwin: 'Cmd', win32: 'Win', linux: 'Super' },
  Win: { darwin: 'Super', win32: 'Win', linux: 'Super' },
};
const SIDED_MODIFIER = /^(Right|Left)(Option|Alt|Command|Cmd|Control|Ctrl|Shift|Super|Meta|Win)$/;

/** Empty for a missing hotkey. */
export function formatHotkeyLabelForPlatform(hotkey: string | null | undefined, platform: Platform): string {
  if (!hotkey?.trim()) return '';
  if (isGlobeLikeHotkey(hotkey)) return 'Globe/Fn';
  if (isMouseButtonHotkey(hotkey)) return `Mouse Button ${hotkey.at(-1)}`;
  return hotkey
    .split('+')
    .map((part) => formatSideModifierPart(part, platform) ?? formatModifierPart(part, platform))
    .join('+');
}

/** "RightOption" is the Alt key on the right, whatever a Mac calls it. */
function formatSideModifierPart(part: string, platform: Platform): string | null {
  const [, side, modifier = ''] = SIDED_MODIFIER.exec(part) ?? [];
  return side ? `${side} ${formatModifierPart(modifier === 'Option' ? 'Alt' : modifier, platform)}` : null;
}

function formatModifierPart(part: string, platform: Platform): string {
  const label = LABELS[part] ?? part;
  return typeof label === 'string' ? label : label[platform];
}

const DEFAULT_HOTKEYS: Record<Platform, string> = {
  darwin: 'GLOBE',
  win32: 'Control+Super',
  // Few of its desktops tell of modifiers without another key
  linux: 'F8',
};

/** What dictation listens to when the user has chosen nothing. */
export const defaultHotkeyOf = (platform: Platform): string => DEFAULT_HOTKEYS[platform];

/** The name of one physical modifier key, from the `code` of its keyboard event. */
export function sidedModifierToken(code: string, platform: Platform): string | null {
  const [, key, side] = /^(Control|Shift|Alt|Meta)(Left|Right)$/.exec(code) ?? [];
  if (!key) return null;
  const isMac = platform === 'darwin';
  const names: Record<string, string> = { Alt: isMac ? 'Option' : 'Alt', Meta: isMac ? 'Command' : 'Super' };
  return `${side}${names[key] ?? key}`;
}
