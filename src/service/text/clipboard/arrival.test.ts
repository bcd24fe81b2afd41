import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import type { ClipboardVisitor } from '../../../shell/index.ts';
import { Arrival } from './arrival.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const EDITOR: ClipboardVisitor = { process: 7, name: 'editor', isDesktop: false };
const READER: ClipboardVisitor = { process: 8, name: 'screen-reader', isDesktop: false };
const MANAGER: ClipboardVisitor = { process: 9, name: 'window-manager', isDesktop: true };

const KEYS = 'keys';
const OFFER = 'offer';

/** Who fetches a text when, for an editor that needs a second to come to its keys. */
async function hasArrived(...events: Array<ClipboardVisitor | typeof KEYS | typeof OFFER>): Promise<boolean> {
  const arrival = new Arrival();
  arrival.offer();
  for (const event of events) {
    if (event === OFFER) arrival.offer();
    else if (event === KEYS)
      arrival.expect({
        isMeantFor: async ({ process }) => process === EDITOR.process,
        untilAnswered: () => delay(1000),
      });
    else void arrival.tell(Promise.resolve(event));
  }
  const answer = arrival.within(5000);
  await vi.runAllTimersAsync();
  return answer;
}

it.each([
  ['the program in front has fetched it after the keys', [KEYS, EDITOR], true],
  ['it has only looked at it before them', [EDITOR, KEYS], false],
  ['nobody comes', [KEYS], false],
  ['another program fetches it for the one in front', [KEYS, READER], true],
  [
    'a screen reader has looked at this text before the keys, and does so again',
    [READER, KEYS, READER],
    false,
  ],
  [
    'it looks late, but at other texts it has looked when nobody pasted',
    [READER, OFFER, KEYS, READER],
    false,
  ],
  ['the window manager keeps a copy', [KEYS, MANAGER], false],
])('knows whether a text has arrived when %s: %s', async (_when, events, expected) => {
  expect(await hasArrived(...(events as Parameters<typeof hasArrived>))).toBe(expected);
});

it('is in no hurry to take a stranger for the one who pastes: he may hold up the keys', async () => {
  const arrival = new Arrival();
  arrival.offer();
  arrival.expect({ isMeantFor: async () => false, untilAnswered: () => delay(1000) });
  void arrival.tell(Promise.resolve(READER));
  const answer = arrival.within(900);
  await vi.advanceTimersByTimeAsync(950);
  expect(await answer).toBe(false);
});
