// What a hotkey's text says about how it can be watched.

export type HotkeySlot = 'dictation' | 'voiceAgent' | 'translation' | 'meeting' | 'cancel';
/** Tap: a press toggles the dictation. Push: it runs while the hotkey is held. */
export type ActivationMode = 'tap' | 'push';

const RIGHT_SIDE_MODIFIER_PATTERN = /^right(control|ctrl|alt|option|shift|command|cmd|super|meta|win)$/i;
const MODIFIER_NAMES: ReadonlySet<string> = new Set([
  'control',
  'ctrl',
  'alt',
  'option',
  'shift',
  'super',
  'meta',
  'win',
  'command',
  'cmd',
  'commandorcontrol',
  'cmdorctrl',
]);

/** The Globe (Fn) key of a Mac, on its own. */
export function isGlobeLikeHotkey(hotkey: string): boolean {
  return hotkey === 'GLOBE' || hotkey === 'Fn';
}

export function isMouseButtonHotkey(hotkey: string | null | undefined): boolean {
  return /^mousebutton[45]$/i.test(hotkey ?? '');
}

/** One right-hand modifier on its own. */
export function isRightSideModifier(hotkey: string): boolean {
  return RIGHT_SIDE_MODIFIER_PATTERN.test(hotkey);
}

/** Modifiers held together without another key. */
export function isModifierOnlyHotkey(hotkey: string): boolean {
  return hotkey.includes('+') && hotkey.split('+').every((part) => MODIFIER_NAMES.has(part.toLowerCase()));
}

/** Fn cannot be part of a combination: what is left of it would take an ordinary key from every program. */
export function isUnsupportedFnCombination(hotkey: string): boolean {
  return /^fn\+/i.test(hotkey);
}

/** macOS repeats a lone ordinary key while it is held and never reports its release. */
export function lacksMacReleaseSignal(hotkey: string): boolean {
  return (
    !hotkey.includes('+') &&
    !isGlobeLikeHotkey(hotkey) &&
    !isMouseButtonHotkey(hotkey) &&
    !isRightSideModifier(hotkey)
  );
}

/** The modifiers that are down while a hotkey is held, as a hotkey would name them. */
export function modifiersOf(hotkey: string): string[] {
  const parts = hotkey.split('+').map((part) => RIGHT_SIDE_MODIFIER_PATTERN.exec(part)?.[1] ?? part);
  return parts.filter((part) => MODIFIER_NAMES.has(part.toLowerCase()));
}
