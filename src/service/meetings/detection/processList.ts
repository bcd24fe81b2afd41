import { readdirSync, readFileSync } from 'node:fs';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Platform } from '../../../shared/platform.ts';
import { runProgram } from '../../core/processes/runProgram.ts';

const CACHE_TTL_MS = 5000;

/** The names of all running processes, in lower case. Empty when they cannot be listed. */
export type GetProcessList = () => Promise<readonly string[]>;

/** A busy computer's program that may well answer the next time. */
export class NoAnswerError extends Error {}

/** What a program prints; fails when it does not end well. */
export async function printedBy(program: string, ...args: string[]): Promise<string> {
  const { code, stdout, stderr, error, ended } = await runProgram(program, args, { timeoutMs: 5000 });
  if (ended === 'timeout') throw new NoAnswerError(`${program} does not answer`);
  if (code !== 0) throw error ?? new Error(stderr.trim() || `${program} ended with ${code}`);
  return stdout;
}

const LISTERS: Record<Platform, () => Promise<string[]>> = {
  // These files are in memory. Read through the thread pool they would cost ten times as much.
  linux: async () =>
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .map((id) => attempt(() => readFileSync(`/proc/${id}/comm`, 'utf8'), '')),
  darwin: async () => (await printedBy('ps', '-axco', 'comm=')).split('\n'),
  win32: async () => (await printedBy('tasklist', '/fo', 'csv', '/nh')).match(/(?<=^")[^"]*/gm) ?? [],
};

export function createProcessList({
  platform,
  logger,
}: {
  platform: Platform;
  logger: Logger;
}): GetProcessList {
  let known = { at: -Infinity, names: [] as string[] };
  return singleFlight(async () => {
    const at = Date.now();
    if (at - known.at < CACHE_TTL_MS) return known.names;
    try {
      known = { at, names: (await LISTERS[platform]()).map((name) => name.trim().toLowerCase()) };
      return known.names;
    } catch (error) {
      logger.warn('Failed to fetch process list', { error: messageOf(error) }, 'meeting');
      return [];
    }
  });
}
