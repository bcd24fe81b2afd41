/*
 * Turns whatever was thrown into plain data for a crash report: a list of exceptions with their
 * stack frames, and facts about the machine. `CrashClient` asks for both and puts them into one
 * event. Messages and paths leave here unscrubbed, so the event must pass the scrubber before it
 * is sent.
 */
import { readFileSync } from 'node:fs';
import { arch, cpus, freemem, release, totalmem, type } from 'node:os';
import { attempt } from '../../../shared/attempt.ts';

export interface CrashedError {
  error: unknown;
  /** What caught it. */
  caughtBy: string;
  /**
   * Holds for the thrown error alone; its causes are always marked as handled.
   */
  handled: boolean;
  tags?: Record<string, string>;
}

/**
 * The error itself is not counted, so a chain has at most six entries.
 */
const MOST_CAUSES = 5;
const PLACE = /^ {4}at (?:async )?(?:(.+?) \()?(.*?):(\d+):(\d+)\)?$/;

/** The places in the code, the innermost last. A message of several lines stands in the stack, too. */
const framesOf = (stack = '') =>
  stack
    .split('\n')
    .flatMap((line) => {
      // A line that does not match, such as one of the message, leaves `place` empty and is
      // dropped below.
      const [, name = '?', place = '', lineno, colno] = PLACE.exec(line) ?? [];
      const filename = place.replace(/^file:\/\//, '');
      const isOwn = !/^node:|\/node_modules\//.test(filename);
      return filename
        ? { filename, function: name, lineno: Number(lineno), colno: Number(colno), in_app: isOwn }
        : [];
    })
    .reverse();

/**
 * Names the fields but not their values: `{ code: 1, body: 'x' }` gives `Thrown: body, code`.
 * `Object` makes null and undefined safe to list, with no names.
 */
const describe = (thrown: unknown): string =>
  typeof thrown === 'string' ? thrown : `Thrown: ${Object.keys(Object(thrown)).sort().join(', ')}`;

/**
 * An `AggregateError` without a cause is followed into the first of its errors only.
 */
const causeOf = (error: unknown): unknown => {
  const { cause, errors } = Object(error);
  return cause ?? (Array.isArray(errors) ? errors[0] : undefined);
};

/** The error with what has caused it, the first cause first. */
export function exceptionsOf({ error, caughtBy, handled }: CrashedError) {
  const chain = [error];
  for (let cause = causeOf(error); cause instanceof Error; cause = causeOf(cause)) {
    // Causes can form a circle; one that is in the chain already ends the walk.
    if (chain.length > MOST_CAUSES || chain.includes(cause)) break;
    chain.push(cause);
  }
  const exceptions = chain.map((thrown, id) => ({
    ...(thrown instanceof Error
      ? { type: thrown.name, value: thrown.message, stacktrace: { frames: framesOf(thrown.stack) } }
      : { type: 'Error', value: describe(thrown) }),
    mechanism:
      id === 0
        ? { type: caughtBy, handled, exception_id: 0 }
        : { type: 'chained', handled: true, source: 'cause', exception_id: id, parent_id: id - 1 },
  }));
  // Ids are given before the turn: for A caused by B the list is B with id 1 and parent 0, then A
  // with id 0.
  return exceptions.reverse();
}

function operatingSystem() {
  const facts = attempt(() => readFileSync('/etc/os-release', 'utf8'), '');
  // Takes the value with or without quotation marks. The `m` flag ties `NAME` to the start of a
  // line, so `PRETTY_NAME` does not match. Where the file is absent, the values of `node:os` step
  // in.
  const read = (key: string) => new RegExp(`^${key}="?(.*?)"?$`, 'm').exec(facts)?.[1];
  return {
    name: read('NAME') ?? type(),
    version: read('VERSION_ID') ?? release(),
    kernel_version: release(),
  };
}

/** The machine, without anything that tells it from others of its kind. */
export const surroundings = () => ({
  os: operatingSystem(),
  runtime: { name: 'node', version: process.version },
  app: {
    app_start_time: new Date(Date.now() - process.uptime() * 1000).toISOString(),
    app_memory: process.memoryUsage.rss(),
  },
  device: {
    arch: arch(),
    memory_size: totalmem(),
    free_memory: freemem(),
    processor_count: cpus().length,
    cpu_description: cpus()[0]?.model,
  },
});
