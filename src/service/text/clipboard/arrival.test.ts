import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ClipboardVisitor } from '../../../shell/index.ts';
import { Arrival } from './arrival.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const EDITOR: ClipboardVisitor = { process: 7, name: 'editor', isDesktop: false };
const READER: ClipboardVisitor = { process: 8, name: 'screen-reader', isDesktop: false };

const KEYS_FOR_EDITOR = 'keys for the editor';
const KEYS = 'keys';
const OFFER = 'offer';
type Event = ClipboardVisitor | typeof KEYS_FOR_EDITOR | typeof KEYS | typeof OFFER;

/** Who fetches a text when. */
async function hasArrived(events: Event[]): Promise<boolean> {
  const arrival = new Arrival();
  arrival.offer();
  for (const event of events) {
    if (event === OFFER) arrival.offer();
    else if (event === KEYS_FOR_EDITOR) arrival.expect(async ({ process }) => process === EDITOR.process);
    else if (event === KEYS) arrival.expect(async () => null);
    else void arrival.tell(Promise.resolve(event));
  }
  const answer = arrival.within(5000);
  await vi.runAllTimersAsync();
  return answer;
}

it.each<[string, Event[], boolean]>([
  ['the program in front has fetched it after the keys', [KEYS_FOR_EDITOR, EDITOR], true],
  ['it has only looked at it before them', [EDITOR, KEYS_FOR_EDITOR], false],
  ['nobody comes', [KEYS_FOR_EDITOR], false],
  ['a clipboard history fetches it that has not been seen before', [KEYS_FOR_EDITOR, READER], false],
  ['nobody knows which program is in front, and one fetches it', [KEYS, READER], true],
  ['that one looked at this text before the keys, too', [READER, KEYS, READER], false],
  ['that one has looked at another text when nobody pasted', [READER, OFFER, KEYS, READER], false],
])('knows whether a text has arrived when %s', async (_when, events, expected) => {
  expect(await hasArrived(events)).toBe(expected);
});
