import type { Environment } from '../brand.ts';

/** What every whisper server needs to find in its environment. */
export const whisperEnvironment = (own: Environment) => ({
  // Clips of ever other lengths would scatter over the memory of each thread, which is never given back.
  MALLOC_ARENA_MAX: '1',
  // Its threads wait for each other all the time. Spinning for long, they take a busy computer's time from the one that
  // they wait for: a sentence takes many seconds, and a piece of a meeting minutes.
  GOMP_SPINCOUNT: own.GOMP_SPINCOUNT || '10000',
});
