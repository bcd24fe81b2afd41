import { readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { attempt } from '../../../shared/attempt.ts';

/** How many processors this process may keep busy: its affinity mask and its container's share, not the machine's total. */
export const getAvailableParallelism = (): number =>
  Math.max(
    1,
    Math.min(
      availableParallelism(),
      containerShare(attempt(() => readFileSync('/sys/fs/cgroup/cpu.max', 'utf8'), '')),
    ),
  );

/** `cpu.max` holds a quota and its period in microseconds, or the word `max`. */
export function containerShare(cpuMax: string): number {
  const [quota, period] = cpuMax.trim().split(' ').map(Number);
  return quota && period ? Math.ceil(quota / period) : Number.POSITIVE_INFINITY;
}
