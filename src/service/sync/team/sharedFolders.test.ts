import { expect, it, onTestFinished, vi } from 'vitest';
import { refusal, type StandInCloud } from '../../../../tests/servers/cloud/standInCloud.ts';
import { versionOf } from '../crypto/recordSealing.ts';
import { wrapFolderKeys } from '../crypto/teamKeys.ts';
import { ADA, BEN, CY, settle, syncEach, syncTestBed, team } from '../testing/syncTestBed.ts';

/** Since the test has begun to look. */
const sharedWrites = ({ received }: StandInCloud) =>
  received?.filter(({ method, url }) => method === 'POST' && url.searchParams.has('space'));

/** The list of spaces as it was before any key was replaced. */
async function withFormerKeys(answer: () => Promise<Response>): Promise<Response> {
  const { spaces } = await (await answer()).json();
  return Response.json({
    spaces: spaces.map((listed: object) => ({ ...listed, keyVersion: 1, missingKeys: [] })),
  });
}

it('opens a folder for a late teammate once a key is passed on, and lets only some delete it', async () => {
  const { ada, ben, syncing } = await team();
  const cy = await syncing(CY);
  expect((await cy.bridge.syncGetStatus()).shared).toMatchObject({ count: 0, waitingForKey: 1 });
  await syncEach(ben, cy);
  expect(cy.notes()).toEqual(['Launch/Plan: first']);
  expect(await ben.bridge.deleteFolder(ben.folderId('Launch'))).toMatchObject({
    error: 'shared_folder_admin_only',
  });
  await ada.bridge.deleteFolder(ada.folderId('Launch'));
  await syncEach(ada, cy);
  expect(cy.notes()).toEqual(['(Launch/Plan: first)']);
});

it('keeps what a teammate corrects in a running transcript, however often more is said meanwhile', async () => {
  const { ada, ben } = await team();
  const read = (device: typeof ada) => JSON.parse(device.note('Plan').transcript ?? '[]');
  const say = (text: string, second: number) => {
    const line = { text, source: 'system', timestamp: 1_800_000_000_000 + second * 1000 };
    ben.edit('Plan', { transcript: JSON.stringify([...read(ben), line]) });
  };
  for (const [second, word] of ['Koval', 'Chick', 'is', 'here'].entries()) {
    say(word, second);
    await syncEach(ben, ada);
    say('Go on.', second + 0.5);
    const [first, ...others] = read(ada);
    const corrected = { ...first, text: `Kowalczyk ${second}`, textEdited: true };
    ada.edit('Plan', { transcript: JSON.stringify([corrected, ...others]) });
    await (second % 2 ? settle(ben, ada) : settle(ada, ben));
  }
  for (const device of [ada, ben]) {
    const words = read(device).map(({ text }: { text: string }) => text);
    expect(words.filter((text: string) => text !== 'Go on.')).toEqual(['Kowalczyk 3', 'Chick', 'is', 'here']);
    expect([words.length, device.notes()]).toEqual([8, ['Launch/Plan: first']]);
  }
});

it('takes a note from teammates when it is moved out, and returns it', async () => {
  const { ada, ben, syncing } = await team();
  const bensOther = await syncing(BEN);
  ada.move('Plan', 'Personal');
  await settle(ada, ben, bensOther);
  expect(bensOther.notes()).toEqual(['(Personal/Plan: first)']);
  ada.move('Plan', 'Launch');
  await settle(ada, bensOther, ben);
  for (const device of [ada, ben, bensOther]) expect(device.notes()).toEqual(['Launch/Plan: first']);
});

it('shares a folder on every device that another one renames at that very time', async () => {
  const { ada, syncing } = await team();
  const adasOther = await syncing(ADA);
  ada.folderId('Ideas');
  await syncEach(ada, adasOther);
  await ada.bridge.syncShareFolder(ada.folderId('Ideas'));
  await ada.sync();
  adasOther.database.containers.renameFolder(adasOther.folderId('Ideas'), 'Plans');
  await settle(adasOther, ada);
  for (const device of [ada, adasOther]) {
    expect([device.folders(), (await device.sync()).shared?.count]).toEqual([['Launch', 'Plans'], 2]);
  }
});

it.each([true, false])(
  'keeps what was typed into a note that is taken out, the team knowing: %s',
  async (isTold) => {
    const { ada, cloud, syncing } = await team();
    const adasOther = await syncing(ADA);
    ada.move('Plan', 'Personal');
    adasOther.edit('Plan', { content: 'a whole page' });
    ada.edit('Plan', { title: 'My plan' });
    if (!isTold) cloud.next(/push\?space/, () => refusal(404, 'try_later'));
    cloud.next(/pull\?since/, async (answer) => {
      const nothingNew = await answer();
      await ada.sync();
      return nothingNew;
    });
    await settle(adasOther);
    await settle(ada, adasOther);
    for (const device of [ada, adasOther])
      expect(device.notes()).toEqual([
        'Personal/My plan: first',
        `(${isTold ? 'Personal' : 'Launch'}/Plan (earlier version): a whole page)`,
      ]);
  },
);

it('shares what the page shows: nothing deleted, no earlier version, and nothing that another device still holds alone', async () => {
  const { ada, ben, syncing } = await team();
  const adasOther = await syncing(ADA);
  for (const title of ['Pay', 'Gone']) ada.write(title, 'private', 'Later');
  ada.write('Agenda', 'private', 'Later');
  await settle(ada, adasOther);
  ada.database.notes.updateNote(ada.note('Agenda').id, { content: 'public' });
  ada.database.deletedNotes.deleteNotes([ada.note('Pay').id, ada.note('Gone').id]);
  await settle(ada, adasOther);
  ada.database.deletedNotes.purgeDeletedNotes([ada.note('Gone').id]);
  adasOther.edit('Agenda', { content: 'public' });
  for (const title of ['Draft', 'Idea']) adasOther.write(title, 'private', 'Later');
  adasOther.database.deletedNotes.deleteNotes([adasOther.note('Draft').id]);

  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await settle(ada, adasOther, ben);
  expect(ben.notes()).toEqual(['Later/Agenda: public', 'Launch/Plan: first']);
  for (const device of [ada, adasOther]) {
    device.database.deletedNotes.restoreNote(device.note('Pay').id);
    expect(device.notes()).toEqual(
      expect.arrayContaining(['Personal/Idea: private', 'Personal/Pay: private']),
    );
  }
});

it('takes back what another device had deleted or moved out before it heard that the folder was shared', async () => {
  const { ada, ben, clock, syncing } = await team();
  const adasDesk = await syncing(ADA);
  const titles = ['Agenda', 'Pay', 'Gone', 'Diary', 'Minutes'];
  for (const title of titles) ada.write(title, 'words', 'Later');
  await settle(ada, adasDesk);
  const ids = ['Pay', 'Gone', 'Minutes'].map((title) => adasDesk.note(title).id);
  adasDesk.database.deletedNotes.deleteNotes(ids);
  adasDesk.database.deletedNotes.purgeDeletedNotes(ids.slice(1));
  adasDesk.move('Diary', 'Personal');
  clock.pass(1000);
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await syncEach(ada, ben);
  ben.edit('Minutes', { content: 'more words' });
  await settle(ben, adasDesk, ada);
  const live = (device: typeof ada) => device.notes().filter((note) => !note.startsWith('('));
  const shared = ['Later/Agenda: words', 'Later/Minutes: more words', 'Launch/Plan: first'];
  expect(live(ben)).toEqual(shared);
  for (const device of [ada, adasDesk]) expect(live(device)).toEqual([...shared, 'Personal/Diary: words']);

  for (const title of ['Pay', 'Gone']) ada.database.deletedNotes.restoreNote(ada.note(title).id);
  await settle(ada, adasDesk, ben);
  expect(live(ben)).toEqual(shared);
  for (const device of [ada, adasDesk])
    expect(live(device)).toEqual([
      ...shared,
      ...['Diary', 'Gone', 'Pay'].map((title) => `Personal/${title}: words`),
    ]);
});

it('keeps what was written into a note before it was deleted, where another device has given that to the team', async () => {
  const { ada, ben, clock, syncing } = await team();
  const adasOther = await syncing(ADA);
  ada.write('Agenda', 'public', 'Personal');
  await settle(ada, adasOther);
  adasOther.edit('Agenda', { content: 'private' });
  adasOther.database.deletedNotes.deleteNotes([adasOther.note('Agenda').id]);
  clock.pass(1000);
  ada.move('Agenda', 'Launch');
  await settle(ada, adasOther, ben);
  expect(ben.notes()).toEqual(['Launch/Agenda: public', 'Launch/Plan: first']);
  for (const device of [ada, adasOther])
    expect(device.notes()).toEqual([...ben.notes(), '(Personal/Agenda (earlier version): private)']);
});

it('brings a note of a folder that was deleted back into no namesake that others read', async () => {
  const { ada, ben } = await team();
  ada.write('Letter', 'private', 'Trips');
  await ada.bridge.deleteFolder(ada.folderId('Trips'));
  await ben.bridge.syncShareFolder(ben.folderId('Trips'));
  await settle(ben, ada);
  ada.database.deletedNotes.restoreNote(ada.note('Letter').id);
  await settle(ada, ben);
  expect([ada.notes(), ben.notes()]).toEqual([
    ['Launch/Plan: first', 'Personal/Letter: private'],
    ['Launch/Plan: first'],
  ]);
});

it('sends nothing of a note that was moved into a shared folder while the move may be taken back', async () => {
  const { ada, ben, cloud, syncing } = await team();
  const adasOther = await syncing(ADA);
  const id = ada.write('Diary', 'private', 'Personal');
  await syncEach(ada, adasOther);
  cloud.received = [];
  const pushes = () => cloud.received?.filter(({ method }) => method === 'POST').length;

  await ada.bridge.syncHoldNote(id, true);
  ada.move('Diary', 'Launch');
  await settle(ada, adasOther, ben);
  expect(pushes()).toBe(0);
  ada.move('Diary', 'Personal');
  await ada.bridge.syncHoldNote(id, false);
  await settle(ada, adasOther, ben);
  expect(pushes()).toBe(0);

  await ada.bridge.syncHoldNote(id, true);
  ada.move('Diary', 'Launch');
  ada.window.emit('document-start');
  await settle(ada, ben);
  expect(ben.notes()).toContain('Launch/Diary: private');
});

it('shows nobody what is taken out of a note before a team has got it', async () => {
  const { ada, ben } = await team();
  const [secret, open] = ['Ben gets forty thousand. '.repeat(20), 'The launch is in June.'];
  const id = ada.write('Agenda', secret + open, 'Personal');
  await ada.sync();
  await ada.bridge.syncHoldNote(id, true);
  ada.move('Agenda', 'Launch');
  await ada.sync();
  ada.edit('Agenda', { content: open });
  await ada.bridge.syncHoldNote(id, false);
  await settle(ada, ben);
  expect(ben.notes()).toEqual([`Launch/Agenda: ${open}`, 'Launch/Plan: first']);
  expect(ada.notes()).toContain(`(Personal/Agenda (earlier version): ${secret}${open})`);
});

it('gives a team nothing that was moved into its folder and deleted at once', async () => {
  const { ada, ben, syncing } = await team();
  const adasOther = await syncing(ADA);
  ada.write('Diary', 'private', 'Personal');
  await settle(ada, adasOther);
  ada.move('Diary', 'Launch');
  ada.database.deletedNotes.deleteNotes([ada.note('Diary').id]);
  await settle(ada, adasOther, ben);
  expect(ben.notes()).toEqual(['Launch/Plan: first']);
  for (const device of [ada, adasOther])
    expect(device.notes()).toEqual(['Launch/Plan: first', '(Personal/Diary: private)']);
});

it('keeps what somebody has written into a note that he took out, when the team has it again', async () => {
  const { ada, ben } = await team();
  ben.move('Plan', 'Personal');
  ben.edit('Plan', { content: 'private words' });
  ben.database.deletedNotes.deleteNotes([ben.note('Plan').id]);
  await settle(ben, ada);
  ada.database.deletedNotes.restoreNote(ada.note('Plan').id);
  for (const folder of ['Launch', 'Personal', 'Launch']) {
    ada.move('Plan', folder);
    await settle(ada, ben);
  }
  expect(ben.notes().join()).toContain('private words');
});

it.each(['knowing', 'not knowing', 'writing on'])(
  'keeps what a team had in a note that was rewritten away from it and came back, the team %s',
  async (state) => {
    const isTold = state === 'knowing';
    const { ada, ben, syncing } = await team();
    const adasOther = await syncing(ADA);
    ben.move('Plan', 'Personal');
    ben.edit('Plan', { content: 'first, private' });
    ben.database.notes.updateNote(ben.note('Plan').id, { content: 'second' });
    if (isTold) await settle(ben, ada, adasOther);
    ben.move('Plan', 'Launch');
    if (state === 'writing on') ada.edit('Plan', { enhanced_content: 'in short' });
    await settle(ada, ben, adasOther);
    for (const device of [ada, adasOther])
      expect(device.notes()).toEqual([
        'Launch/Plan: second',
        `(${isTold ? 'Personal' : 'Launch'}/Plan (earlier version): first)`,
      ]);
  },
);

it.each([true, false])(
  'keeps what was last written in a note that one takes out while another writes on in what stood there before, its writer knowing: %s',
  async (isTold) => {
    const { ada, ben, clock, syncing } = await team();
    const [adasOther, cy] = [await syncing(ADA), await syncing(CY)];
    await settle(ada, cy);
    ada.edit('Plan', { content: 'from Ada' });
    await syncEach(ada, ben);
    ben.move('Plan', 'Personal');
    await ben.sync();
    if (isTold) await syncEach(ada, adasOther);
    clock.pass(1000);
    cy.edit('Plan', { content: 'first, says Cy' });
    await settle(cy, ada, adasOther);
    for (const device of [ada, adasOther])
      expect(device.notes()).toEqual([
        'Launch/Plan: first, says Cy',
        `(${isTold ? 'Personal' : 'Launch'}/Plan (earlier version): from Ada)`,
      ]);
  },
);

it('keeps one copy of a page that a teammate has emptied', async () => {
  const { ada, ben, syncing } = await team();
  const [adasOther, cy] = [await syncing(ADA), await syncing(CY)];
  ada.edit('Plan', { content: 'All that we have agreed on with the bank' });
  await settle(ada, ben, adasOther, cy);
  ben.edit('Plan', { content: 'x' });
  await settle(ben, cy, adasOther, ada);
  for (const device of [ada, ben, adasOther, cy])
    expect(device.notes()).toEqual([
      'Launch/Plan: x',
      '(Launch/Plan (earlier version): All that we have agreed on with the bank)',
    ]);
  expect((await ada.bridge.syncGetStatus()).overruled).toMatchObject([{ title: 'Plan' }]);
});

it('leaves both texts to both, where two people have written into one note at once', async () => {
  const { ada, ben } = await team();
  ada.edit('Plan', { content: 'forty thousand, says Ada' });
  ben.edit('Plan', { content: 'thirty, says Ben' });
  await settle(ada, ben);
  for (const device of [ada, ben])
    expect(device.notes()).toEqual([
      'Launch/Plan: thirty, says Ben',
      '(Launch/Plan (earlier version): forty thousand, says Ada)',
    ]);
});

it('leaves to a teammate the text that he has lost, where another has restored and moved it before he saw that', async () => {
  const { ada, ben } = await team();
  ben.edit('Plan', { content: 'forty thousand, says Ben' });
  await ben.sync();
  ada.edit('Plan', { content: 'thirty, says Ada' });
  await ada.sync();
  const lost = 'Plan (earlier version)';
  ada.database.deletedNotes.restoreNote(ada.note(lost).id);
  await ada.sync();
  ada.move(lost, 'Home');
  await settle(ada, ben);
  expect(ben.notes()).toEqual([
    'Launch/Plan: thirty, says Ada',
    `(Launch/${lost}: forty thousand, says Ben)`,
  ]);
});

it('takes a folder back that nobody else can open before its key goes with the synced data', async () => {
  const { syncing, signedIn, foundTeam } = syncTestBed();
  const [ada, adasOther] = [await syncing(), await syncing()];
  await foundTeam(ada, BEN);
  await ada.bridge.syncShareFolder(ada.folderId('Launch'));
  await settle(ada, adasOther);
  ada.write('Plan', 'first', 'Launch');
  adasOther.write('List', 'second', 'Launch');
  await settle(ada, adasOther);

  expect(await ada.bridge.syncListFoldersHeldAlone()).toMatchObject({ folders: ['Launch'] });
  await ada.bridge.syncDeleteSyncedData();
  const recoveryKey = await ada.turnSyncOn();
  await ada.sync();
  await adasOther.sync();
  await adasOther.bridge.syncUnlockWithRecovery(recoveryKey);
  await settle(adasOther, ada);
  const ben = await (await signedIn(BEN)).turnSyncOn();
  expect(ben).not.toBe('');
  for (const device of [ada, adasOther]) {
    expect([device.notes(), device.folders()]).toEqual([
      ['Launch/List: second', 'Launch/Plan: first'],
      ['Launch'],
    ]);
    expect(await device.sync()).toMatchObject({ pending: 0, shared: { count: 0, waitingForKey: 0 } });
  }
});

it('follows a note from one shared folder into a new one', async () => {
  const { ada, syncing } = await team();
  const adasOther = await syncing(ADA);
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  ada.move('Plan', 'Later');
  await settle(ada, adasOther);
  expect(adasOther.notes()).toEqual(['Later/Plan: first']);
});

it('follows a note into a shared folder that was made and deleted while this device was off', async () => {
  const { ada, syncing } = await team();
  const adasOther = await syncing(ADA);
  const later = ada.folderId('Later');
  await ada.bridge.syncShareFolder(later);
  ada.move('Plan', 'Later');
  await ada.sync();
  ada.database.containers.deleteFolder(later);
  await settle(ada, adasOther);
  expect(adasOther.notes()).toEqual(['(Later/Plan: first)']);
});

it('shows a note to all again that one has deleted in a new shared folder while another wrote on in the old one', async () => {
  const { ada, ben, syncing } = await team();
  const adasOther = await syncing(ADA);
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  ada.move('Plan', 'Later');
  await syncEach(ada, adasOther);
  ada.edit('Plan', { content: 'first, and more' });
  ben.edit('Plan', { content: 'first, second' });
  await ada.bridge.deleteFolder(ada.folderId('Later'));
  await settle(ada, ben, adasOther);
  expect(ben.notes()).toEqual(['Launch/Plan: first, second']);
  for (const device of [ada, adasOther])
    expect(device.notes()).toEqual([...ben.notes(), '(Later/Plan (earlier version): first, and more)']);
});

it('lets a record that was sealed under a newer key wait for it, and an edit of that record with it', async () => {
  const { ada, ben, cloud, syncing } = await team();
  await syncing(CY);
  cloud.removeMember(cloud.user(CY));
  ada.edit('Plan', { content: 'second' });
  await ada.sync();
  cloud.next(/GET .*spaces.*keys$/, () => Response.json({ keys: [] }));
  ben.edit('Plan', { title: 'Plan B' });
  cloud.received = [];
  await ben.sync();
  expect(cloud.received.filter(({ method }) => method === 'POST')).toEqual([]);
  await settle(ben, ada);
  for (const device of [ada, ben]) expect(device.notes()).toEqual(['Launch/Plan B: second']);
});

it("leaves a removed person's own notes on all their devices, and seals on under a new key", async () => {
  const { ada, ben, cloud, space, syncing } = await team();
  const bensOther = await syncing(BEN);
  ben.write('Mine', '', 'Launch');
  await syncEach(ben, bensOther, ada);
  cloud.removeMember(cloud.user(BEN));
  ada.edit('Plan', { content: 'secret' });
  await settle(bensOther, ben, ada);
  for (const device of [ben, bensOther]) {
    expect(device.notes()).toEqual(['Launch (from Acme)/Mine: ', '(Launch (from Acme)/Plan: first)']);
  }
  expect(versionOf(space.log.since(0).at(-1)?.body ?? '')).toBe(2);
  expect(space.wraps.filter(({ userId }) => userId === cloud.user(BEN).id)).toEqual([]);

  cloud.teams[0]?.members.set(cloud.user(BEN), 'member');
  await settle(ada, ben, bensOther);
  for (const device of [ben, bensOther]) expect(device.notes()).toContain('Launch/Plan: secret');
});

it('wraps nothing for a changed key until its safety number is confirmed', async () => {
  const { ada, ben, cloud } = await team();
  await ben.bridge.syncDeleteSyncedData();
  await ben.turnSyncOn();
  await syncEach(ben, ada, ben);
  const { id } = cloud.user(BEN);
  const [{ safetyNumber } = expect.unreachable()] = (await ben.bridge.syncListTeamKeys()).members ?? [];
  expect([(await ada.sync()).shared, (await ben.sync()).shared]).toMatchObject([
    { keyChanges: [{ userId: id, name: 'Ben', safetyNumber }] },
    { waitingForKey: 1 },
  ]);
  expect(await ada.bridge.syncTrustMemberKey(id, '12345')).toMatchObject({ error: 'safety_number_changed' });
  await ada.bridge.syncTrustMemberKey(id, safetyNumber);
  await ada.sync();
  expect((await ben.sync()).shared).toMatchObject({ waitingForKey: 0, count: 1 });
});

it('keeps the folder through a swapped key chain and listings that fail', async () => {
  const { ben, cloud, space } = await team();
  const { id, userKey } = cloud.user(BEN);
  const codes: unknown[] = [];
  for (const answer of [new Response('<html>'), refusal(403, 'forbidden')]) {
    cloud.next(/spaces$/, () => answer);
    codes.push((await ben.sync()).shared?.error?.code);
  }
  space.wraps = [
    { userId: id, keyVersion: 1, wrappedKey: wrapFolderKeys([Buffer.alloc(32)], userKey?.publicKey ?? '') },
  ];
  await ben.restart();
  const { state, shared } = await ben.sync();
  expect([...codes, shared?.error?.code, state]).toEqual([
    'bad_response',
    'forbidden',
    'folder_key_changed',
    'idle',
  ]);
  expect(ben.notes()).toEqual(['Launch/Plan: first']);
});

it('opens a folder only after a yes, and names whoever gets its key', async () => {
  const { ada, ben, cloud, syncing } = await team();
  expect((await ada.bridge.syncGetStatus()).shared?.newReaders).toEqual([{ name: 'Ben', folder: 'Launch' }]);
  await ada.bridge.syncNewReadersTold();
  const cy = await syncing(CY);
  await ada.sync();
  expect((await ada.bridge.syncGetStatus()).shared?.newReaders).toEqual([{ name: 'Cy', folder: 'Launch' }]);

  const { shared } = await cy.bridge.syncNow();
  expect([shared?.invitations, cy.folders()]).toMatchObject([[{ name: 'Launch' }], []]);
  await cy.sync();
  expect([(await cy.sync()).shared?.invitations, cy.folders()]).toEqual([[], ['Launch']]);
  cloud.received = [];
  await ben.sync();
  expect((await ben.bridge.syncGetStatus()).shared?.invitations).toEqual([]);
});

it('opens a folder unasked on the new computer of whoever has put something there', async () => {
  const { ada, ben, recoveryKeys, signedIn } = await team();
  ben.write('Idea', 'second', 'Personal');
  await ada.bridge.syncShareFolder(ada.folderId('New'));
  ada.write('Minutes', 'first', 'New');
  await syncEach(ada, ben);
  ben.move('Idea', 'New');
  await ben.sync();
  for (const email of [ADA, BEN]) {
    const other = await signedIn(email);
    await other.bridge.syncUnlockWithRecovery(recoveryKeys.get(email) ?? '');
    await other.bridge.syncNow();
    expect(other.notes()).toEqual(expect.arrayContaining(['New/Idea: second', 'New/Minutes: first']));
  }
});

it('takes an empty folder from the team when it is deleted, and offers it to nobody again', async () => {
  const { ada, ben } = await team();
  await ada.bridge.syncShareFolder(ada.folderId('Empty'));
  await settle(ada, ben);
  expect(ben.folders()).toEqual(['Empty', 'Launch']);
  await ada.bridge.deleteFolder(ada.folderId('Empty'));
  const { pending, shared } = await ada.bridge.syncNow();
  await ben.sync();
  expect([pending, shared?.invitations, ben.folders()]).toEqual([0, [], ['Launch']]);
});

it('offers no folder to a late teammate that has been deleted, and one that has not', async () => {
  const { ada, syncing } = await team();
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await ada.sync();
  await ada.bridge.deleteFolder(ada.folderId('Launch'));
  await ada.sync();
  const cy = await syncing(CY);
  await ada.sync();
  expect((await cy.bridge.syncNow()).shared?.invitations).toMatchObject([{ name: 'Later' }]);
});

it('puts nothing into a folder under a key that the cloud has made up', async () => {
  const { ada, cloud, syncing } = await team();
  const adasOther = await syncing(ADA);
  ada.write('Secret', 'words', 'Later');
  await syncEach(ada, adasOther);
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await ada.sync();
  const wrappedKey = wrapFolderKeys([Buffer.alloc(32)], cloud.user(ADA).userKey?.publicKey ?? '');
  cloud.next(/GET .*spaces.*keys$/, () => Response.json({ keys: [{ keyVersion: 1, wrappedKey }] }));
  cloud.received = [];
  await syncEach(adasOther, adasOther);
  expect(adasOther.folders()).toContain('Later');
  expect(sharedWrites(cloud)).toEqual([]);
});

it('seals nothing under a key that a removed teammate still holds, and takes nothing sealed with it', async () => {
  const { ada, ben, cloud, space, syncing } = await team();
  const cy = await syncing(CY);
  await settle(ben, cy);
  const wraps = [...space.wraps];
  cloud.removeMember(cloud.user(CY));
  await syncEach(ada, ben);

  cloud.teams[0]?.members.set(cloud.user(CY), 'member');
  cy.edit('Plan', { content: 'pay to account 666' });
  cloud.next(/spaces$/, withFormerKeys);
  await cy.bridge.syncNow();
  expect(versionOf(space.log.since(0).at(-1)?.body ?? '')).toBe(1);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7_200_000 });
  onTestFinished(() => void vi.useRealTimers());
  await settle(ben, ada);
  for (const device of [ben, ada]) expect(device.notes()).toEqual(['Launch/Plan: first']);

  await ben.restart();
  ben.edit('Plan', { content: 'secret' });
  cloud.next(/spaces$/, withFormerKeys);
  cloud.next(/GET .*spaces.*keys$/, () =>
    Response.json({ keys: wraps.filter(({ userId }) => userId === cloud.user(BEN).id) }),
  );
  await ben.sync();
  expect(versionOf(space.log.since(0).at(-1)?.body ?? '')).toBe(2);
});

it('keeps an edit that went up under the old key just when that was replaced, also where a device slept on', async () => {
  const { ada, ben, cloud, space, syncing } = await team();
  await syncing(CY);
  cloud.removeMember(cloud.user(CY));
  await ada.sync();
  ben.edit('Plan', { content: 'second' });
  cloud.next(/spaces$/, withFormerKeys);
  await ben.sync();
  expect(versionOf(space.log.since(0).at(-1)?.body ?? '')).toBe(1);
  await ben.sync();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7_200_000 });
  onTestFinished(() => void vi.useRealTimers());
  await settle(ada, ben);
  for (const device of [ada, ben]) expect(device.notes()).toEqual(['Launch/Plan: second']);
});

it('writes nothing into a folder while its newest key cannot be fetched', async () => {
  const { ada, ben, cloud, syncing } = await team();
  await syncing(CY);
  cloud.removeMember(cloud.user(CY));
  await ada.sync();
  cloud.next(/GET .*spaces.*keys$/, () => refusal(503, 'unavailable'));
  ben.edit('Plan', { content: 'second' });
  cloud.received = [];
  await ben.sync();
  expect(sharedWrites(cloud)).toEqual([]);
  await settle(ben, ada);
  expect(ada.notes()).toEqual(['Launch/Plan: second']);
});

it('leaves a shared folder where it is when one list lacks it', async () => {
  const { ada, ben, cloud } = await team();
  cloud.next(/spaces$/, () => Response.json({ spaces: [] }));
  await ben.sync();
  ada.edit('Plan', { content: 'second' });
  await syncEach(ada, ben);
  expect(ben.notes()).toEqual(['Launch/Plan: second']);
});

it('lets no teammate end a note for good, freeze it or keep others from theirs', async () => {
  const { ada, ben, cloud, syncing } = await team();
  const adasOther = await syncing(ADA);
  ben.write('Old', 'text', 'Launch');
  await settle(ben, ada, adasOther);
  ben.database.sql("UPDATE notes SET deleted_at = '2001-01-01 00:00:00' WHERE title = 'Old'").run();
  ben.edit('Plan', { content: 'frozen' });
  ben.database.sql('UPDATE sync_records SET changed_at = 9007199254740991 WHERE dirty = 1').run();
  await syncEach(ben, ada);
  ada.database.deletedNotes.purgeExpiredDeletedNotes();
  ada.edit('Plan', { content: 'thawed' });
  await settle(ada, adasOther, ben);
  for (const device of [ada, adasOther])
    expect(device.notes()).toEqual(['Launch/Plan: thawed', '(Launch/Old: text)']);

  cloud.user(CY).userKey = { publicKey: 'A'.repeat(43), sealedPrivateKey: '' };
  expect(await ada.bridge.syncShareFolder(ada.folderId('Later'))).toMatchObject({ success: true });
  await syncEach(ada, ben);
  expect(ben.folders()).toEqual(['Later', 'Launch'].sort());
});
