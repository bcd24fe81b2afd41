// Loaded into the service ahead of its own code. Prints how long each stretch was in which it heard nobody.
import { readFileSync } from 'node:fs';

const TURN_MS = 5;
const WORTH_TELLING_MS = 10;

/** What other programs took of the processor meanwhile is no fault of the service. */
const msWithoutProcessor = () =>
  Number(readFileSync('/proc/thread-self/schedstat', 'latin1').split(' ')[1]) / 1e6;

let before = { at: performance.now(), without: msWithoutProcessor() };
setInterval(() => {
  const now = { at: performance.now(), without: msWithoutProcessor() };
  const held = now.at - before.at - (now.without - before.without) - TURN_MS;
  before = now;
  if (held > WORTH_TELLING_MS) process.stdout.write(`Heard nobody for ${held.toFixed(1)} ms\n`);
}, TURN_MS).unref();
