import { isGlobeLikeHotkey } from '../../shared/hotkeys/hotkeyClasses.ts';
import { defaultHotkeyOf, formatHotkeyLabelForPlatform } from '../../shared/hotkeys/hotkeyLabels.ts';
import type { Platform } from '../../shared/platform.ts';
import { bridge } from '../bridge/index.ts';
import { localKeyName } from './keyNames.ts';

/** What one key cap shows of a whole hotkey. */
export interface HotkeyParts {
  symbols: string;
  label: string;
  globe: boolean;
}

/** One key of a hotkey. A plain key has only its symbol. */
export interface HotkeyKeyPart {
  id: string;
  label?: string;
  symbol: string;
  icon?: 'globe';
}

/** By the parts of a formatted hotkey: what stands for each key, and what it is called. */
const HOTKEY_KEYS = [
  ['Ctrl', '⌃', 'Control'],
  ['Control', '⌃', 'Control'],
  ['Option', '⌥', 'Option'],
  ['Alt', '⌥', 'Alt'],
  ['Cmd', '⌘', 'Command'],
  ['Command', '⌘', 'Command'],
  ['Shift', '⇧', 'Shift'],
  ['Win', '⊞', 'Windows'],
  ['Super', '◆', 'Super'],
  ['Space', '␣', 'Space'],
  ['Enter', '⏎', 'Enter'],
  ['Return', '⏎', 'Return'],
  ['Tab', '⇥', 'Tab'],
  ['Backspace', '⌫', 'Delete'],
  ['Delete', '⌦', 'Forward Delete'],
  ['Escape', '⎋', 'Esc'],
  ['Esc', '⎋', 'Esc'],
  ['Up', '↑', 'Up'],
  ['Down', '↓', 'Down'],
  ['Left', '←', 'Left'],
  ['Right', '→', 'Right'],
  ['Mouse Button 4', '⇱', 'Mouse 4'],
  ['Mouse Button 5', '⇲', 'Mouse 5'],
] as const;

const HOTKEY_KEY_SYMBOLS = new Map<string, string>(HOTKEY_KEYS.map(([part, symbol]) => [part, symbol]));
const HOTKEY_KEY_LABELS = new Map<string, string>(HOTKEY_KEYS.map(([part, , label]) => [part, label]));

const MAC_MODIFIER_SYMBOLS = new Map(
  [...HOTKEY_KEY_SYMBOLS].filter(([part]) => /^(?:Ctrl|Control|Option|Alt|Cmd|Command|Shift)$/.test(part)),
);

const SIDED = /^(Right|Left) (.+)$/;

const macModifierSymbol = (part: string): string | undefined =>
  MAC_MODIFIER_SYMBOLS.get(part.replace(SIDED, '$2'));

const partsOf = (hotkey: string, platform: Platform): string[] =>
  formatHotkeyLabelForPlatform(hotkey.trim() || defaultHotkeyOf(platform), platform)
    .split('+')
    .filter(Boolean);

function describeHotkeyPart(part: string): Omit<HotkeyKeyPart, 'id'> {
  if (part === 'Globe/Fn' || part === 'Fn')
    return { label: localKeyName('Globe'), symbol: '◎', icon: 'globe' };
  const [, side, name = part] = SIDED.exec(part) ?? [];
  const symbol = HOTKEY_KEY_SYMBOLS.get(name) ?? name;
  const label = HOTKEY_KEY_LABELS.get(name);
  if (side) return { label: localKeyName(`${side} ${label ?? name}`), symbol };
  return label
    ? { label: localKeyName(label), symbol }
    : { symbol: part.length === 1 ? part.toLocaleUpperCase() : localKeyName(part) };
}

export const hotkeyKeyParts = (hotkey: string, platform = bridge.getPlatform()): HotkeyKeyPart[] =>
  partsOf(hotkey, platform).map((part, index) => ({ id: `${part}-${index}`, ...describeHotkeyPart(part) }));

/** For screen readers. */
export const spacedHotkeyLabel = (hotkey: string, platform = bridge.getPlatform()): string =>
  partsOf(hotkey, platform).map(localKeyName).join(' + ');

export function formatHotkeyParts(hotkey: string, platform = bridge.getPlatform()): HotkeyParts {
  if (isGlobeLikeHotkey(hotkey)) return { symbols: '', label: localKeyName('Globe'), globe: true };
  if (platform !== 'darwin') return { symbols: '', label: spacedHotkeyLabel(hotkey, platform), globe: false };
  const parts = partsOf(hotkey, platform);
  const last = parts.pop() ?? '';
  const lone = parts.length === 0 && macModifierSymbol(last);
  if (lone) return { symbols: lone, label: describeHotkeyPart(last).label ?? last, globe: false };
  const symbols = parts.map((part) => macModifierSymbol(part) ?? part).join(' ');
  return { symbols, label: localKeyName(HOTKEY_KEY_LABELS.get(last) ?? last), globe: false };
}
