import { availableParallelism, cpus } from 'node:os';
import { delay } from '../../src/shared/async/delay.ts';

const LOOK_MS = 200;
const PATIENCE_MS = 10_000;
/** Of all cores together. */
const QUIET_SHARE = 0.5;

function workedSoFar(): number {
  return cpus().reduce((sum, { times }) => sum + times.user + times.nice + times.sys + times.irq, 0);
}

/** Waits until nobody else keeps the machine busy, but not for ever. */
export async function quietMoment(): Promise<void> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; ) {
    const before = workedSoFar();
    await delay(LOOK_MS);
    if (workedSoFar() - before < QUIET_SHARE * LOOK_MS * availableParallelism()) return;
  }
}
