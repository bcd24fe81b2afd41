import type { WindowsTarget } from '../target/pasteTarget.ts';

/** Null for a text that is no number. Helpers print handles with or without `0x` and leading zeros. */
export function parseWindowHandle(text: string): bigint | null {
  const digits = text.replace(/^0x/i, '');
  return /^[\da-f]+$/i.test(digits) ? BigInt(`0x${digits}`) : null;
}

interface RestorableTarget {
  target: Pick<WindowsTarget, 'id' | 'exeName'> | null;
  ownExeName: string;
  ownWindowHandles?: readonly number[];
}

/**
 * Whether a window may be brought back before a paste. One of our own hidden helper windows is in front after a click
 * on the tray; forced to the front, it would swallow the keys. Our real windows take text like any other.
 */
export function isRestorablePasteTarget({
  target,
  ownExeName,
  ownWindowHandles = [],
}: RestorableTarget): boolean {
  if (!target?.id) return false;
  const exeName = target.exeName?.toLowerCase();
  if (!exeName || exeName !== ownExeName.toLowerCase()) return true;
  const handle = parseWindowHandle(target.id);
  return ownWindowHandles.some((own) => BigInt(own) === handle);
}
