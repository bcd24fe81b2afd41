/** Longer than desktops wait before a held key repeats. */
const FIRST_REPEAT_MS = 1000;
/** A busy desktop pauses the repeats for a while. After more than this the release must have got lost. */
const LOST_RELEASE_MS = 10_000;

/**
 * Tells a key that repeats because it is held from one that is pressed again. The first release shows that an older desktop
 * tells them.
 */
export function createHeldKeys({ tellsReleases = false, now = () => performance.now() } = {}) {
  const lastPresses = new Map<string, number>();
  return {
    /** False for a repeat. */
    press(key: string): boolean {
      const longest = tellsReleases ? LOST_RELEASE_MS : FIRST_REPEAT_MS;
      const isRepeat = now() - (lastPresses.get(key) ?? Number.NEGATIVE_INFINITY) < longest;
      lastPresses.set(key, now());
      return !isRepeat;
    },
    release(key: string): void {
      tellsReleases = true;
      lastPresses.delete(key);
    },
    /** Nobody will tell its release. */
    forget(key: string): void {
      lastPresses.delete(key);
    },
  };
}
