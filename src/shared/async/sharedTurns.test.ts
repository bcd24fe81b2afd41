/*
 * Drives SharedTurns through its queue rules: sharing, order, cancelling, exclusive set-up and
 * failure. `stage` supplies tasks that stay open until a test ends them by name, so the `begun`
 * list shows who was let in at each point.
 */
import { expect, test } from 'vitest';
import { deferred } from './deferred.ts';
import { SharedTurns } from './sharedTurns.ts';

/** Runs tasks that note when they begin and end when told. */
function stage() {
  const turns = new SharedTurns();
  const begun: string[] = [];
  const ends: Record<string, () => void> = {};
  // The first letter is the key, so `a1` and `a2` want the same thing and `b1` another.
  const run = (name: string, signal?: AbortSignal) =>
    turns.run(
      name.slice(0, 1),
      () => {
        begun.push(name);
        return new Promise<void>((resolve) => {
          ends[name] = resolve;
        });
      },
      signal,
    );
  const end = async (name: string) => {
    ends[name]?.();
    // A timer turn lets the pending promise steps run, so that whoever is admitted next has noted
    // its start.
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { run, end, begun };
}

test('the same wishes run together, another one waits, and nobody overtakes it', async () => {
  const { run, end, begun } = stage();
  for (const name of ['a1', 'a2', 'b1', 'a3']) run(name);
  // Ends nobody; it only gives the admitted tasks time to begin.
  await end('');
  expect(begun).toEqual(['a1', 'a2']);
  await end('a1');
  expect(begun).toEqual(['a1', 'a2']);
  await end('a2');
  expect(begun).toEqual(['a1', 'a2', 'b1']);
  await end('b1');
  expect(begun).toEqual(['a1', 'a2', 'b1', 'a3']);
});

test('a cancelled wish leaves the queue at once and holds nobody up', async () => {
  const { run, begun } = stage();
  const cancelling = new AbortController();
  run('a1');
  const waiting = run('b1', cancelling.signal);
  run('a2');
  // With `b1` gone, `a2` heads the queue and fits the running key, so it enters while `a1` is
  // still inside.
  cancelling.abort();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' });
  await expect(run('b2', cancelling.signal)).rejects.toMatchObject({ name: 'AbortError' });
  expect(begun).toEqual(['a1', 'a2']);
});

test('who sets the thing up anew waits for the others, and whoever comes meanwhile waits for them', async () => {
  const turns = new SharedTurns();
  const steps: string[] = [];
  const other = deferred<void>();
  const chat = turns.run('a', () => other.promise.then(() => steps.push('other ended')));
  const work = turns.run('a', async () => {
    await turns.alone(async () => steps.push('set up'));
    steps.push('work');
  });
  // By now `work` has put its `alone` entry at the head of the queue, so `late` queues behind it
  // despite sharing the running key.
  await new Promise((resolve) => setTimeout(resolve));
  const late = turns.run('a', async () => steps.push('late'));
  other.resolve();
  await Promise.all([chat, work, late]);
  // `late` precedes `work` because `alone` admits the queue before its own promise settles.
  expect(steps).toEqual(['other ended', 'set up', 'late', 'work']);
});

test('a failed task makes room like any other', async () => {
  const turns = new SharedTurns();
  await expect(turns.run('a', () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  // Had the failure left the inside count at 1, the different key `b` would wait forever.
  expect(await turns.run('b', async () => 'next')).toBe('next');
});
