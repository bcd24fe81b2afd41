import { expect, test } from 'vitest';
import { SharedTurns } from './sharedTurns.ts';

/** Runs tasks that note when they begin and end when told. */
function stage() {
  const turns = new SharedTurns();
  const begun: string[] = [];
  const ends: Record<string, () => void> = {};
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
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { run, end, begun };
}

test('the same wishes run together, another one waits, and nobody overtakes it', async () => {
  const { run, end, begun } = stage();
  for (const name of ['a1', 'a2', 'b1', 'a3']) run(name);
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
  cancelling.abort();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' });
  await expect(run('b2', cancelling.signal)).rejects.toMatchObject({ name: 'AbortError' });
  expect(begun).toEqual(['a1', 'a2']);
});

test('a failed task makes room like any other', async () => {
  const turns = new SharedTurns();
  await expect(turns.run('a', () => Promise.reject(new Error('no')))).rejects.toThrow('no');
  expect(await turns.run('b', async () => 'next')).toBe('next');
});
