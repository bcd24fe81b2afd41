import { isSavedKeyPlaceholder } from '../../shared/config/secretSlots.ts';

const BULLET = '•';
const MASK_BULLETS = BULLET.repeat(14);
const SHORTEST_WITH_ENDS = 12;

/** Shows just enough of a key to tell which one was pasted. */
export function maskKeyForDisplay(key: string): string {
  if (key.length < SHORTEST_WITH_ENDS) return BULLET.repeat(key.length);
  const prefix = /^.{1,8}-/.exec(key)?.[0] ?? key.slice(0, 3);
  const ending = key.slice(-3);
  return isSavedKeyPlaceholder(key) ? MASK_BULLETS : `${prefix}${MASK_BULLETS}${ending}`;
}
