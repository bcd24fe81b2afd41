// A user's hands on a window: the desktop's own pointer and keys, aimed by what the page shows.
import type { Locator } from 'playwright-core';
import { vi } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import type { Point, Rect } from '../../src/shell/index.ts';
import type { DesktopSession } from './desktopSession.ts';

const DRAG_STEPS = 12;
const STEP_MS = 40;
/** A busy page is slow to move, and to feel the pointer. */
const REACHED_WITHIN = { timeout: 5000 };

export function handsOn(desktop: Pick<DesktopSession, 'run'>, window: string) {
  const xdotool = (...args: Array<string | number>) => desktop.run('xdotool', args.map(String));
  const moveTo = ({ x, y }: Point) => xdotool('mousemove', Math.round(x), Math.round(y));

  async function bounds(): Promise<Rect> {
    const facts = await desktop.run('xwininfo', ['-id', window]);
    const fact = (name: string) => Number(new RegExp(`${name}: +(-?\\d+)`).exec(facts)?.[1]);
    return {
      x: fact('Absolute upper-left X'),
      y: fact('Absolute upper-left Y'),
      width: fact('Width'),
      height: fact('Height'),
    };
  }

  /** On the screen. */
  async function placeOf(target: Locator | Point): Promise<Point> {
    if ('x' in target) return target;
    await target.waitFor();
    const [box, { x, y }] = await Promise.all([target.boundingBox(), bounds()]);
    if (!box) throw new Error(`${target} is not to be seen`);
    return { x: x + box.x + box.width / 2, y: y + box.y + box.height / 2 };
  }

  /** Follows what moves, until the pointer is on it. */
  async function pointAt(target: Locator | Point): Promise<void> {
    if ('x' in target) return void (await moveTo(target));
    await target.waitFor(); // as long as its page is given, which may be longer than what follows
    await vi.waitFor(async () => {
      await moveTo(await placeOf(target));
      const isReached = await target.evaluate((element) => element.matches(':hover'));
      if (!isReached) throw new Error(`The pointer does not reach ${target}`);
    }, REACHED_WITHIN);
  }

  return {
    window,
    bounds,
    placeOf,
    pointAt,
    /** Brings the window to the front without a click. */
    activate: () => xdotool('windowactivate', '--sync', window),
    keys: (...names: string[]) => xdotool('key', ...names),
    type: (text: string) => xdotool('type', '--', text),

    async click(target: Locator | Point, { button = 1, times = 1 } = {}): Promise<void> {
      await pointAt(target);
      await xdotool('click', '--repeat', times, '--delay', STEP_MS, button);
    },

    /** Lets go only when `arrived` has settled. */
    async drag(from: Locator | Point, to: Locator | Point, arrived?: () => Promise<unknown>): Promise<void> {
      const [start, end] = [await placeOf(from), await placeOf(to)];
      await moveTo(start);
      await xdotool('mousedown', 1);
      try {
        for (let step = 0; step <= DRAG_STEPS; step++) {
          await delay(step === 1 ? 10 * STEP_MS : STEP_MS);
          const part = step / DRAG_STEPS;
          await moveTo({ x: start.x + (end.x - start.x) * part, y: start.y + (end.y - start.y) * part });
        }
        await (arrived?.() ?? delay(5 * STEP_MS));
      } finally {
        await xdotool('mouseup', 1);
      }
      // No hand is at the other end of the screen in the moment it lets go
      await delay(5 * STEP_MS);
    },
  };
}

export type Hands = ReturnType<typeof handsOn>;
