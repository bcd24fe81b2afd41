const LOOK_EVERY_MS = 5000;
/** A clock that is set by a second or two is no sleep. */
const SLEPT_MS = 10_000;
/** The graphics driver needs a moment before a model can be loaded again. */
const SETTLE_MS = 3000;

interface Clocks {
  /** Goes on while the computer sleeps. */
  wall(): number;
  /** Stands still while it sleeps. */
  steady(): number;
}

const systemClocks: Clocks = { wall: () => Date.now(), steady: () => performance.now() };

/** Calls `onWake` once the computer has woken and settled. */
export function watchWake(onWake: () => void, { wall, steady }: Clocks = systemClocks): { stop(): void } {
  let settling: NodeJS.Timeout | undefined;
  let asleep = wall() - steady();
  const looking = setInterval(() => {
    const slept = wall() - steady() - asleep;
    asleep += slept;
    if (slept < SLEPT_MS) return;
    clearTimeout(settling);
    settling = setTimeout(onWake, SETTLE_MS);
  }, LOOK_EVERY_MS);
  looking.unref();
  return {
    stop: () => {
      clearInterval(looking);
      clearTimeout(settling);
    },
  };
}
