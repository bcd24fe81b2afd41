// Loaded into the service ahead of its own code. Prints how long each stretch was in which it heard nobody.
// It can't tell a wait for the disk from one for a piece of memory that the system is just moving, as it does where memory
// gets short. /proc/PID/stack can: a stretch that does not come again, with `migration_entry_wait`, is the machine's.
import { readFileSync } from 'node:fs';

const TURN_MS = 5;
const WORTH_TELLING_MS = 10;

/** What other programs took of the processor meanwhile is no fault of the service. */
const msWithoutProcessor = () =>
  Number(readFileSync('/proc/thread-self/schedstat', 'latin1').split(' ')[1]) / 1e6;

const readClocks = () => ({
  at: performance.now(),
  without: msWithoutProcessor(),
  idle: performance.nodeTiming.idleTime,
});

let before = readClocks();
setInterval(() => {
  const now = readClocks();
  // A machine that wakes it late from waiting for the next event, as virtual ones do, has held nobody up
  const rest = Math.max(now.without - before.without + TURN_MS, now.idle - before.idle);
  const held = now.at - before.at - rest;
  before = now;
  if (held > WORTH_TELLING_MS) process.stdout.write(`Heard nobody for ${held.toFixed(1)} ms\n`);
}, TURN_MS).unref();
