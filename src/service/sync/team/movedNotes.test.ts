import { expect, it } from 'vitest';
import { refusal } from '../../../../tests/servers/cloud/standInCloud.ts';
import { ADA, BEN, settle, syncEach, team } from '../testing/syncTestBed.ts';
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
  Home   | purges    | deletes    |                                          |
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

it('lies in one folder in the end, though two devices have given it to two at the very same time', async () => {
  const { ada, ben, cloud, syncing } = await team();
  ada.write('Note', 'first', 'Home');
  ada.write('Other', '', 'Later');
  await ada.sync();
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  const other = await syncing(ADA);
  await settle(ada, other, ben);
  ada.move('Note', 'Launch');
  other.move('Note', 'Later');
  cloud.next(/push\?space/, async (answer) => {
    const answered = await answer();
    await other.sync();
    return answered;
  });
  await settle(ada, other, ben);
  for (const device of [ada, other, ben]) expect(device.notes()).toContain('Later/Note: first');
});

it('stays where it was put back before this device had heard from the team that it was out', async () => {
  const { ada, ben, cloud, syncing } = await team();
  const other = await syncing(ADA);
  ada.move('Plan', 'Home');
  await ada.sync();
  cloud.next(/pull\?space/, () => refusal(404, 'try_later'));
  await other.sync();
  other.move('Plan', 'Launch');
  await settle(other, ada, ben);
  for (const device of [ada, other, ben]) expect(device.notes()).toEqual(['Launch/Plan: first']);
});

it('follows its move out of a folder also where sync was off since somebody wrote in it', async () => {
  const { ada, ben, clock, join, syncing } = await team();
  const other = await syncing(ADA);
  ada.move('Plan', 'Home');
  clock.pass(2000);
  other.edit('Plan', { content: 'first, more' });
  await other.sync();
  await other.bridge.syncDisable();
  await ada.sync();
  await join(other);
  await settle(ada, other, ben);
  const copy = '(Launch/Plan (earlier version): first, more)';
  for (const device of [ada, other]) expect(device.notes()).toEqual(['Home/Plan: first', copy]);
  expect(ben.notes()).toEqual([copy, '(Personal/Plan: first)']);
});

it('keeps its last words in Recently deleted where another device had deleted it before it heard of the move', async () => {
  const { ada, syncing } = await team();
  const other = await syncing(ADA);
  await settle(ada, other);
  ada.move('Plan', 'Home');
  await ada.bridge.syncShareFolder(ada.folderId('Home'));
  await ada.sync();
  ada.edit('Plan', { content: 'first, second' });
  ada.database.deletedNotes.deleteNotes([ada.note('Plan').id]);
  other.database.deletedNotes.deleteNotes([other.note('Plan').id]);
  await settle(ada, other);
  expect(ada.notes().join()).toContain('first, second');
});

it('comes again to who was out of the team, once he has deleted the one that he had kept', async () => {
  const { ada, ben, cloud } = await team();
  ben.write('Note', 'first', 'Launch');
  await settle(ben, ada);
  cloud.removeMember(cloud.user(BEN));
  await syncEach(ben, ben, ben);
  ada.edit('Note', { content: 'second' });
  cloud.teams[0]?.members.set(cloud.user(BEN), 'member');
  await settle(ada, ben);
  expect(ben.notes()).toContain('Launch (from Acme)/Note: first');
  ACTS.purges?.(ben);
  await settle(ben, ada);
  expect(ben.notes()).toEqual(['Launch/Note: second', 'Launch/Plan: first']);
});
