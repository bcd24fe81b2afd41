import type { HotkeyPress } from '../desktopShortcuts.ts';

/** Nobody speaks in less. */
const SLIP_MS = 150;
/** Longer than a held key takes to repeat where its user has changed nothing. */
const FIRST_REPEAT_MS = 900;

/**
 * KDE also says that a held key was let go when it was a letter typed right before. The key then goes on repeating. One that
 * does not was only brushed, unless an earlier text has come with its keys just then: these end the repeats as well, and KDE
 * tells nothing more of the held key before it is pressed again.
 */
export function bridgeSlip(press: HotkeyPress, areOwnKeysHeard = () => false): HotkeyPress {
  let pressedAt = Number.NEGATIVE_INFINITY;
  let doubt: NodeJS.Timeout | undefined;
  let isReleaseMissing = false;
  return (hotkey, phase) => {
    if (phase === 'down' && isReleaseMissing) press(hotkey, 'up');
    isReleaseMissing = phase === 'up' && areOwnKeysHeard();
    if (phase === 'down' && !doubt) pressedAt = performance.now();
    clearTimeout(doubt);
    doubt = undefined;
    if (isReleaseMissing) return;
    if (phase !== 'up' || performance.now() - pressedAt >= SLIP_MS) return press(hotkey, phase);
    doubt = setTimeout(() => {
      doubt = undefined;
      press(hotkey, 'slip');
    }, FIRST_REPEAT_MS);
  };
}
