/** The longest that users can have a held key wait before it repeats. */
const FIRST_REPEAT_MS = 2000;
/** Repeats follow each other every 30 ms. A busy desktop takes its time. */
const NEXT_REPEAT_MS = 750;

/**
 * GNOME tells again and again that keys are held, and only sometimes that they are let go: not when another modifier is down
 * by then than at the press. So it is silent about whoever takes his finger off Ctrl first, whose keys repeat no more.
 */
export function tellReleases(
  hasModifiers: () => boolean,
  tell: (phase: 'down' | 'up') => void,
): (phase: 'down' | 'up') => void {
  let isHeld = false;
  let heardAt = 0;
  /** Users can do without them. */
  let isRepeated = false;
  let silence: NodeJS.Timeout | undefined;
  const release = () => {
    clearTimeout(silence);
    if (!isHeld) return;
    isHeld = false;
    tell('up');
  };
  return (phase) => {
    if (phase === 'up') return release();
    const now = performance.now();
    const isRepeat = isHeld && now - heardAt < FIRST_REPEAT_MS;
    heardAt = now;
    if (isRepeat) isRepeated = true;
    else {
      release();
      isHeld = true;
      tell('down');
    }
    clearTimeout(silence);
    // Whoever types beside a key without modifiers ends its repeats, too, and still holds it
    if (isRepeated && hasModifiers())
      silence = setTimeout(release, isRepeat ? NEXT_REPEAT_MS : FIRST_REPEAT_MS);
  };
}
