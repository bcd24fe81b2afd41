import { readdirSync, readFileSync } from 'node:fs';

const TICK_MS = 10;
const MEGABYTE_KB = 1024;

/** A process that has just ended has nothing to read. */
function read(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'latin1');
  } catch {
    return '';
  }
}

/** What follows the program's name, which can hold anything: the state, the parent, … */
const factsOf = (pid: number): number[] => read(pid, 'stat').split(') ').at(-1)?.split(' ').map(Number) ?? [];

/** The process and all that it has started, directly or not. */
export function withDescendants(pid: number): number[] {
  const parents = new Map(
    readdirSync('/proc')
      .map(Number)
      .filter((id) => id > 0)
      .map((id) => [id, factsOf(id)[1]]),
  );
  const family = [pid];
  for (const member of family) {
    for (const [id, parent] of parents) if (parent === member) family.push(id);
  }
  return family;
}

export const commandLineOf = (pid: number): string => read(pid, 'cmdline');

export const isBrowser = (pid: number): boolean => commandLineOf(pid).includes('/chromium');

/** Since their start, in milliseconds of one core. */
export const workOf = (pids: readonly number[]): number =>
  pids.map(factsOf).reduce((sum, facts) => sum + ((facts[11] ?? 0) + (facts[12] ?? 0)) * TICK_MS, 0);

/**
 * The memory that the machine would have back without these processes. Pages of program files count in full, and once:
 * the kernel's own share (PSS) gets smaller with each other program that happens to use the same files.
 */
export function megabytesOf(pids: readonly number[]): number {
  let own = 0;
  const files = new Map<string, number>();
  for (const pid of pids) {
    const held = new Map<string, number>();
    for (const mapping of read(pid, 'smaps').split(/^(?=[\da-f]+-[\da-f]+ )/m)) {
      const kilobytes = (name: string) =>
        Number(new RegExp(`^${name}: +(\\d+)`, 'm').exec(mapping)?.[1] ?? 0);
      const file = /^\S+ \S+ \S+ \S+ \S+ +(\/(?!dev\/|memfd:).*[^)])$/m.exec(mapping)?.[1];
      const changed = kilobytes('Private_Dirty');
      own += file ? changed : kilobytes('Pss');
      if (file) held.set(file, (held.get(file) ?? 0) + kilobytes('Rss') - changed);
    }
    for (const [file, size] of held) files.set(file, Math.max(files.get(file) ?? 0, size));
  }
  return [...files.values()].reduce((sum, size) => sum + size, own) / MEGABYTE_KB;
}
