import { createHash } from 'node:crypto';

/** Answers numbers from 0 to 1, the same ones for each seed. No two seeds share a stretch of them. */
export function numbersOf(seed: number): () => number {
  let drawn = 0;
  return () => createHash('sha256').update(`${seed} ${drawn++}`).digest().readUInt32BE() / 2 ** 32;
}
