import { expect, it } from 'vitest';
import { ADA, settle, team } from '../testing/syncTestBed.ts';
import type { TestDevice } from '../testing/testDevice.ts';

const remove = (device: TestDevice) => device.database.deletedNotes.deleteNotes([device.note('Note').id]);

const ACTS: Record<string, (device: TestDevice) => unknown> = {
  types: (device) => device.edit('Note', { content: 'first, more' }),
  deletes: remove,
  purges(device) {
    remove(device);
    device.database.deletedNotes.purgeDeletedNotes([device.note('Note').id]);
  },
  'to Home': (device) => device.move('Note', 'Home'),
  'to Launch': (device) => device.move('Note', 'Launch'),
  'to Later': (device) => device.move('Note', 'Later'),
};

/**
 * What becomes of a note with which Ada does one thing on her laptop, and then another on a computer that has not heard of the
 * first. "Home" is her own folder, she shares the other two with Ben. What lies in Recently deleted stands in brackets.
 */
const CASES = `
  from   | laptop    | the other  | Ada has                                  | Ben has
  Home   | types     | deletes    | (Home/first, more)                       |
  Home   | types     | purges     | (Home/first, more)                       |
  Home   | types     | to Launch  | Launch/first (Personal/copy first, more) | Launch/first
  Home   | deletes   | types      | Home/first, more                         |
  Home   | deletes   | to Launch  | Launch/first                             | Launch/first
  Home   | purges    | types      | Home/first, more                         |
  Home   | purges    | to Launch  | Launch/first                             | Launch/first
  Home   | to Launch | types      | Launch/first (Home/copy first, more)     | Launch/first
  Home   | to Launch | deletes    | (Home/first)                             |
  Home   | to Launch | purges     | (Personal/first)                         |
  Home   | to Launch | to Later   | Later/first                              | Later/first
  Launch | types     | deletes    | (Launch/first, more)                     | (Launch/first, more)
  Launch | types     | purges     | (Launch/first, more)                     | (Launch/first)
  Launch | types     | to Home    | Home/first (Launch/copy first, more)     | (Launch/copy first, more) (Personal/first)
  Launch | types     | to Later   | Later/first (Launch/copy first, more)    | Later/first (Launch/copy first, more)
  Launch | deletes   | types      | Launch/first, more                       | Launch/first, more
  Launch | deletes   | to Home    | Home/first                               | (Personal/first)
  Launch | deletes   | to Later   | Later/first                              | Later/first
  Launch | purges    | types      | Launch/first, more                       | Launch/first, more
  Launch | purges    | to Home    | Home/first                               | (Personal/first)
  Launch | purges    | to Later   | Later/first                              | Later/first
  Launch | to Home   | types      | Home/first (Personal/copy first, more)   | (Personal/first)
  Launch | to Home   | deletes    | Home/first                               | (Personal/first)
  Launch | to Home   | purges     | Home/first                               | (Personal/first)
  Launch | to Home   | to Later   | Home/first                               | (Personal/first)
  Launch | to Later  | types      | Later/first, more                        | Later/first, more
  Launch | to Later  | deletes    | Later/first                              | Later/first
  Launch | to Later  | purges     | Later/first                              | Later/first
  Launch | to Later  | to Home    | Home/first                               | (Personal/first)
`;
const [, ...cases] = CASES.trim()
  .split('\n')
  .map((row) => row.split('|').map((cell) => cell.trim()));

it.each(cases)(
  'a note in %s: laptop %s, then the other %s',
  async (from = '', first = '', then = '', adas, bens) => {
    const { ada, ben, syncing } = await team();
    ada.write('Other', '', 'Later');
    ada.write('Note', 'first', from);
    await ada.sync();
    await ada.bridge.syncShareFolder(ada.folderId('Later'));
    const other = await syncing(ADA);
    await settle(ada, other, ben);
    ACTS[first]?.(ada);
    ACTS[then]?.(other);
    await settle(ada, other, ben);
    const view = (device: TestDevice) => {
      const notes = device.notes().filter((note) => note.includes('/Note'));
      return notes.join(' ').replaceAll('Note (earlier version): ', 'copy ').replaceAll('Note: ', '');
    };
    // Whoever deletes a note for good has nothing left of it
    expect([ada, other].map(view)).toContain(adas);
    expect(view(ben)).toBe(bens);
  },
);
