import { SLEPT_MS } from '../core/timeAsleep.ts';

const LOOK_EVERY_MS = 5000;
/** The graphics driver needs a moment before a model can be loaded again. */
const WHISPER_WAKE_REWARM_DELAY_MS = 3000;

interface Clocks {
  /** Goes on while the computer sleeps. */
  wall(): number;
  /** Stands still while it sleeps. */
  steady(): number;
}

const systemClocks: Clocks = { wall: () => Date.now(), steady: () => performance.now() };

interface Wakers {
  onWake(): void;
  /** For what the graphics card has lost over the sleep. */
  rewarm(): void;
}

/** Tells what the computer's sleep has interrupted. */
export function watchWake(
  { onWake, rewarm }: Wakers,
  { wall, steady }: Clocks = systemClocks,
): { stop(): void } {
  let wakeRewarmTimer: NodeJS.Timeout | undefined;
  let asleep = wall() - steady();
  const looking = setInterval(() => {
    const slept = wall() - steady() - asleep;
    asleep += slept;
    if (slept < SLEPT_MS) return;
    onWake();
    clearTimeout(wakeRewarmTimer);
    wakeRewarmTimer = setTimeout(rewarm, WHISPER_WAKE_REWARM_DELAY_MS);
  }, LOOK_EVERY_MS);
  looking.unref();
  return {
    stop: () => {
      clearInterval(looking);
      clearTimeout(wakeRewarmTimer);
    },
  };
}
