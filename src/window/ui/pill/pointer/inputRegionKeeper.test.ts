/*
 * Runs the keeper on fake timers against a made-up pill whose position and visibility each test
 * changes by hand. The list of sent positions shows when the keeper speaks up, and the measure
 * mock shows whether it is still looking.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { InputRegionKeeper } from './inputRegionKeeper.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const region = (x: number) => ({ x, y: 0, width: 40, height: 40, viewportWidth: 208, viewportHeight: 120 });

function createKeeper() {
  const sent: Array<number | undefined> = [];
  const facts = { x: 156, isSeen: true };
  const measure = vi.fn(() => region(facts.x));
  const keeper = new InputRegionKeeper({
    measure,
    // Records the position before its promise settles, so a test can check `sent` right after
    // `wake` or `renew`.
    async send(changed) {
      sent.push(changed?.x);
      return facts.isSeen;
    },
  });
  return { keeper, sent, facts, measure };
}

it('follows a pill that moves, and stops looking once it rests', async () => {
  const { keeper, sent, facts, measure } = createKeeper();
  keeper.wake();
  await vi.advanceTimersByTimeAsync(100);
  facts.x = 120;
  await vi.advanceTimersByTimeAsync(100);
  facts.x = 100;
  // The move is sent at the next 50 ms sample; ten unchanged samples later, about 500 ms, the
  // timer stops, well within these two seconds.
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toEqual([156, 120, 100]);
  measure.mockClear();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(measure).not.toHaveBeenCalled();
});

it('sends nothing again unless the window may have forgotten it', async () => {
  const { keeper, sent } = createKeeper();
  keeper.wake();
  await vi.advanceTimersByTimeAsync(2000);
  keeper.wake();
  expect(sent).toEqual([156]);
  keeper.renew();
  expect(sent).toEqual([156, 156]);
});

it('rests while nobody sees the window', async () => {
  const { keeper, sent, facts } = createKeeper();
  facts.isSeen = false;
  keeper.wake();
  // Lets the answer arrive, which stops the timer before the pill moves.
  await vi.advanceTimersByTimeAsync(0);
  facts.x = 0;
  await vi.advanceTimersByTimeAsync(2000);
  expect(sent).toEqual([156]);
  facts.isSeen = true;
  keeper.renew();
  expect(sent).toEqual([156, 0]);
});
