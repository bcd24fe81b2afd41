import { setImmediate as nextTurn } from 'node:timers/promises';

const LONGEST_TURN_MS = 15;

/** Long work awaits the answer after each of its steps, so that a dictation never has to wait for all of them. */
export function turnTaker(): () => Promise<void> {
  let turnStart = performance.now();
  return async () => {
    if (performance.now() - turnStart < LONGEST_TURN_MS) return;
    await nextTurn();
    // The first one after an event comes before anybody else is heard
    await nextTurn();
    turnStart = performance.now();
  };
}

export async function mapInTurns<Item, Result>(
  items: Iterable<Item>,
  work: (item: Item, index: number) => Result,
): Promise<Result[]> {
  const endStep = turnTaker();
  const results: Result[] = [];
  for (const item of items) {
    results.push(work(item, results.length));
    await endStep();
  }
  return results;
}
