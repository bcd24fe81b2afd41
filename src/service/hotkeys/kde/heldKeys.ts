/** Longer than desktops wait before a held key repeats. */
const FIRST_REPEAT_MS = 1000;

/** Tells a key that repeats because it is held from one that is pressed again. */
export function createHeldKeys(now = () => performance.now()) {
  const lastPresses = new Map<string, number>();
  return {
    /** False for a repeat. Without a release, which older desktops never report, only for a moment. */
    press(key: string): boolean {
      const isRepeat = now() - (lastPresses.get(key) ?? Number.NEGATIVE_INFINITY) < FIRST_REPEAT_MS;
      lastPresses.set(key, now());
      return !isRepeat;
    },
    release(key: string): void {
      lastPresses.delete(key);
    },
  };
}
