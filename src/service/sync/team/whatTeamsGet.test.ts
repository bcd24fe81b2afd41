import { expect, it } from 'vitest';
import type { StandInCloud } from '../../../../tests/servers/cloud/standInCloud.ts';
import { summarySourceHash } from '../../../shared/notes/noteContentHash.ts';
import { readByTeam } from '../testing/readByTeam.ts';
import { ADA, BEN, CY, settle, syncEach, team } from '../testing/syncTestBed.ts';
import type { TestDevice } from '../testing/testDevice.ts';

const OFFER = 'We offer 90.';
const SECRET = 'We could go down to 60 if they press us hard.';
const BOTH = `${OFFER}\n\n${SECRET}`;
const ALL = `${BOTH}\n\nCall them.`;

function loseAnswer(cloud: StandInCloud): void {
  cloud.next(/push/, async (answer) => {
    await answer();
    throw new Error('lost');
  });
}

/** What a team has since doesn't come through. */
async function hearOnlyOfMove(device: TestDevice): Promise<void> {
  const { line } = device;
  let hasHeard = false;
  device.line = (send, asked) => {
    hasHeard ||= asked.includes('/pull?since');
    return hasHeard && asked.includes('/pull?space') ? Promise.reject(new Error('lost')) : send();
  };
  await device.sync();
  device.line = line;
}

const ownDays: Array<[string, (laptop: TestDevice, desk: TestDevice) => Promise<unknown>]> = [
  ['is on', (laptop, desk) => syncEach(laptop, desk)],
  ['was off since', async () => undefined],
  ['has just written into another note', async (_laptop, desk) => desk.write('Diary', 'Today')],
];

it.each(ownDays)(
  'gives a team nothing that was taken out of a note before it was shared, where the other device %s',
  async (_what, meanwhile) => {
    const { ada, ben, cloud, recoveryKeys, syncing } = await team();
    const desk = await syncing(ADA);
    ada.write('Offer', BOTH, 'Later');
    ada.write('Terms', BOTH, 'Personal');
    await settle(ada, desk);
    for (const title of ['Offer', 'Terms']) ada.edit(title, { content: OFFER });
    await meanwhile(ada, desk);
    await ada.bridge.syncShareFolder(ada.folderId('Later'));
    ada.move('Terms', 'Launch');
    await settle(ada, desk, ben);
    expect(ben.notes()).toEqual(
      [`Later/Offer: ${OFFER}`, `Launch/Plan: first`, `Launch/Terms: ${OFFER}`].sort(),
    );
    expect(readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' })).not.toContain(
      'down to 60',
    );
  },
);

it.each([
  ['before he had the note as it was shared', true, `${OFFER}\n\nCall them on Monday.`],
  ['while his sync was off for long', false, OFFER],
])('gives a team nothing of an old passage in which somebody wrote on %s', async (_when, isOn, given) => {
  const { ada, ben, cloud, recoveryKeys, syncing, join } = await team();
  const desk = await syncing(ADA);
  ada.write('Offer', BOTH, 'Later');
  await settle(ada, desk);
  ada.edit('Offer', { content: OFFER });
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await ada.sync();
  await hearOnlyOfMove(desk);
  expect(desk.notes()).toContain(`Later/Offer: ${BOTH}`);
  const typed = `${OFFER}\n\n${SECRET} Or to 50.\n\nCall them on Monday.`;
  if (!isOn) await desk.bridge.syncDisable();
  desk.edit('Offer', { content: typed });
  if (!isOn) {
    await desk.restartLongOff();
    await join(desk);
  }
  await settle(desk, ada, ben);
  for (const device of [desk, ada, ben]) expect(device.notes()).toContain(`Later/Offer: ${given}`);
  expect(desk.notes()).toContain(`(Personal/Offer (earlier version): ${typed})`);
  const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
  expect(read).not.toContain('down to 60');
});

it('gives a team nothing of an old passage above which somebody wrote before he had the note as it was shared', async () => {
  const { ada, ben, cloud, recoveryKeys, syncing } = await team();
  const desk = await syncing(ADA);
  ada.write('Offer', `${SECRET}\n\n${OFFER}`, 'Later');
  await settle(ada, desk);
  ada.edit('Offer', { content: OFFER });
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await ada.sync();
  await hearOnlyOfMove(desk);
  desk.edit('Offer', { content: `Call them on Monday.\n\n${SECRET}\n\n${OFFER}` });
  await settle(desk, ada, ben);
  for (const device of [desk, ada, ben])
    expect(device.notes()).toContain(`Later/Offer: Call them on Monday.\n\n${OFFER}`);
  const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
  expect(read).not.toContain('down to 60');
});

it.each([
  ['wrote on', `${OFFER}\n\nCall them on Monday.`],
  ['put a part of it back', BOTH],
  ['put it back', ALL],
])(
  'gives a team nothing that was taken out on a device that never heard whether that had come through, and %s',
  async (_, last) => {
    const { ada, ben, cloud, recoveryKeys, syncing } = await team();
    const desk = await syncing(ADA);
    ada.write('Offer', ALL, 'Later');
    await settle(ada, desk);
    desk.edit('Offer', { content: OFFER });
    loseAnswer(cloud);
    await syncEach(desk, ada);
    desk.edit('Offer', { content: last });
    await ada.bridge.syncShareFolder(ada.folderId('Later'));
    await settle(ada, desk, ben);
    for (const device of [desk, ada, ben]) expect(device.notes()).toContain(`Later/Offer: ${OFFER}`);
    expect(desk.notes()).toContain(`(Personal/Offer (earlier version): ${last})`);
    const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
    expect(read).not.toContain('down to 60');
  },
);

it.each([
  ['before it was moved there', true],
  ['after it was moved there', false],
])(
  'gives a team nothing that was written on in a new note that went up without an answer, %s',
  async (_when, isBefore) => {
    const { ada, ben, cloud, recoveryKeys, syncing } = await team();
    const desk = await syncing(ADA);
    desk.write('Offer', OFFER, 'Personal');
    loseAnswer(cloud);
    await syncEach(desk, ada);
    if (isBefore) desk.edit('Offer', { content: BOTH });
    ada.move('Offer', 'Launch');
    await settle(ada, ben);
    if (!isBefore) desk.edit('Offer', { content: BOTH });
    await settle(desk, ada, ben);
    for (const device of [desk, ada, ben]) expect(device.notes()).toContain(`Launch/Offer: ${OFFER}`);
    expect(desk.notes()).toContain(`(Personal/Offer (earlier version): ${BOTH})`);
    const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
    expect(read).not.toContain('down to 60');
  },
);

it('gives a team nothing that was taken out of a new note where the device that wrote it never heard of an answer', async () => {
  const { ada, ben, cloud, recoveryKeys, syncing } = await team();
  const desk = await syncing(ADA);
  desk.write('Offer', BOTH, 'Personal');
  loseAnswer(cloud);
  await syncEach(desk, ada);
  ada.edit('Offer', { content: OFFER });
  ada.move('Offer', 'Launch');
  await ada.sync();
  await hearOnlyOfMove(desk);
  desk.edit('Offer', { content: `${BOTH} Or to 50.` });
  await settle(desk, ada, ben);
  const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
  expect(read).not.toContain('down to 60');
  for (const device of [desk, ada, ben]) expect(device.notes()).toContain(`Launch/Offer: ${OFFER}`);
  expect(desk.notes()).toContain(`(Personal/Offer (earlier version): ${BOTH} Or to 50.)`);
});

it('leaves to its writer what he typed in a new note of which only the first version came through, and that late', async () => {
  const { ada, ben, syncing } = await team();
  const desk = await syncing(ADA);
  const { line } = desk;
  const held: Array<() => Promise<Response>> = [];
  desk.line = (send, asked) => {
    if (!asked.includes('/push')) return send();
    held.push(send);
    return Promise.reject(new Error('lost'));
  };
  desk.write('Offer', OFFER, 'Personal');
  await desk.sync();
  desk.edit('Offer', { content: BOTH });
  await desk.sync();
  desk.line = line;
  await held[0]?.();
  await ada.sync();
  ada.move('Offer', 'Launch');
  await settle(ada, ben);
  await settle(desk, ada, ben);
  expect(ben.notes()).toContain(`Launch/Offer: ${OFFER}`);
  expect(desk.notes()).toContain(`(Personal/Offer (earlier version): ${BOTH})`);
});

it('gives nobody what was deleted before he came to the team, or while he was out of it', async () => {
  const { cloud, ada, ben, syncing } = await team();
  const deleteSoon = async (title: string) => {
    ben.write(title, `${title}, says Ben`, 'Launch');
    await settle(ben, ada);
    ben.database.deletedNotes.deleteNotes([ben.note(title).id]);
    await syncEach(ben, ada);
  };
  await deleteSoon('Cy is the weaker one');
  const cy = await syncing(CY);
  await settle(ada, cy);
  // As when somebody takes back what a deleted copy holds
  ben.database.sql("UPDATE notes SET transcript_meta = '{}' WHERE deleted_at IS NOT NULL").run();
  await settle(ben, cy);
  expect(cy.notes()).toEqual(['Launch/Plan: first']);

  cloud.removeMember(cloud.user(CY));
  await syncEach(cy, cy, cy);
  await deleteSoon('Cy has left');
  cloud.teams[0]?.members.set(cloud.user(CY), 'member');
  await settle(ada, cy);
  expect(cy.notes()).toContain('Launch/Plan: first');
  expect(cy.notes().join()).not.toContain('has left');
});

it.each([
  ['before he came', []],
  ['while he was out', ['(Personal/Plan (earlier version): first)']],
])(
  'gives nobody what was deleted %s, where somebody who was away writes over it',
  async (_when, ownWords) => {
    const { ada, ben, cloud, syncing } = await team();
    const desk = await syncing(ADA);
    const guest = ownWords.length > 0 ? [await syncing(CY)] : [];
    await settle(ada, desk, ben, ...guest);
    cloud.removeMember(cloud.user(CY));
    await settle(...guest);
    ben.edit('Plan', { content: 'Cy is the weaker one' });
    ben.database.deletedNotes.deleteNotes([ben.note('Plan').id]);
    await settle(ben, ada);
    cloud.teams[0]?.members.set(cloud.user(CY), 'member');
    const cy = guest[0] ?? (await syncing(CY));
    await settle(ada, cy);
    desk.edit('Plan', { content: 'second' });
    await settle(desk, ada, ben, cy);
    expect(ben.notes()).toEqual([
      'Launch/Plan: second',
      '(Launch/Plan (earlier version): Cy is the weaker one)',
    ]);
    expect(cy.notes()).toEqual(['Launch/Plan: second', ...ownWords]);
  },
);

it('gives nobody what was deleted before he came, where somebody who was away moves the note on', async () => {
  const { ada, ben, syncing } = await team();
  ada.write('Offer', 'first', 'Later');
  ada.write('Other', '', 'Later');
  await ada.sync();
  await ada.bridge.syncShareFolder(ada.folderId('Later'));
  await settle(ada, ben);
  ada.edit('Offer', { content: 'Cy is the weaker one' });
  ada.database.deletedNotes.deleteNotes([ada.note('Offer').id]);
  await ada.sync();
  const cy = await syncing(CY);
  await settle(ada, cy);
  ben.move('Offer', 'Launch');
  await settle(ben, ada, cy);
  expect(ada.notes()).toContain('(Later/Offer (earlier version): Cy is the weaker one)');
  expect(cy.notes()).toEqual(['Later/Other: ', 'Launch/Offer: first', 'Launch/Plan: first']);
});

it('gives nobody what was deleted while he was out, also where he had just deleted the empty folder', async () => {
  const { cloud, ada, ben } = await team();
  await ada.bridge.syncShareFolder(ada.folderId('Staff'));
  await settle(ada, ben);
  ben.database.containers.deleteFolder(ben.folderId('Staff'));
  cloud.removeMember(cloud.user(BEN));
  await syncEach(ben, ben, ben);
  ada.write('Ben has left', 'Ben has left, says Ada', 'Staff');
  await ada.sync();
  ada.database.deletedNotes.deleteNotes([ada.note('Ben has left').id]);
  await ada.sync();
  cloud.teams[0]?.members.set(cloud.user(BEN), 'member');
  await settle(ada, ben);
  expect(ben.notes().join()).not.toContain('has left');
});

it('leaves to its writer what was typed, restored or put into a folder before he knew that others read there', async () => {
  const { ada, ben, syncing } = await team();
  const desk = await syncing(ADA);
  ada.write('Rome', 'Flight at nine', 'Trips');
  ada.write('To the doctor', 'I cannot sleep', 'Personal');
  ada.write('To a friend', 'Rome is dear', 'Trips');
  ada.database.deletedNotes.deleteNotes([ada.note('To a friend').id]);
  await settle(ada, desk);
  desk.edit('Rome', { content: 'Flight at nine\n\nI would rather stay' });
  desk.move('To the doctor', 'Trips');
  await ada.bridge.syncShareFolder(ada.folderId('Trips'));
  desk.database.deletedNotes.restoreNote(desk.note('To a friend').id);
  await settle(ada, desk, ben);
  expect(ben.notes()).toEqual(['Launch/Plan: first', 'Trips/Rome: Flight at nine']);
  for (const device of [ada, desk])
    expect(device.notes()).toEqual([
      'Launch/Plan: first',
      'Personal/To a friend: Rome is dear',
      'Personal/To the doctor: I cannot sleep',
      'Trips/Rome: Flight at nine',
      '(Personal/Rome (earlier version): Flight at nine\n\nI would rather stay)',
    ]);
  const { overruled } = await desk.bridge.syncGetStatus();
  expect(overruled).toEqual([expect.objectContaining({ title: 'Rome', mayReturn: false })]);
});

it("keeps a note's former name, its owner's instructions and its file to the owner", async () => {
  const { ada, ben, cloud, recoveryKeys } = await team();
  const own = { enhancement_prompt: 'Leave out that I was late', source_file: 'macwhisper:talk-with-lawyer' };
  ada.write('Lawsuit', SECRET);
  ada.database.sql('UPDATE notes SET source_file = ?').run(own.source_file);
  ada.edit('Lawsuit', {
    enhancement_prompt: own.enhancement_prompt,
    auto_title: 'Lawsuit',
    enhanced_content: 'A summary',
    enhanced_at_content_hash: summarySourceHash(SECRET, null),
  });
  await ada.sync();
  ada.edit('Lawsuit', { title: 'Miller', content: OFFER });
  ada.move('Miller', 'Launch');
  await settle(ada, ben);
  ben.edit('Miller', { title: 'Miller & Co' });
  ada.edit('Miller', { content: `${OFFER}\n\nAgreed.` });
  await settle(ben, ada);
  expect(ada.note('Miller & Co')).toMatchObject({ ...own, content: `${OFFER}\n\nAgreed.` });
  expect(ben.note('Miller & Co')).toMatchObject({ enhanced_content: 'A summary', source_file: null });
  const read = readByTeam(cloud, { email: BEN, recoveryKey: recoveryKeys.get(BEN) ?? '' });
  for (const word of ['late', 'lawyer', 'Lawsuit', 'down to 60']) expect(read).not.toContain(word);
});

it('gives nothing back to a team that was deleted there for good, whatever became of the note elsewhere', async () => {
  const { ada, ben, syncing } = await team();
  const other = await syncing(ADA);
  other.move('Plan', 'Home');
  other.edit('Plan', { content: 'second' });
  ben.database.deletedNotes.deleteNotes([ben.note('Plan').id]);
  await settle(ben, ada);
  ben.database.deletedNotes.purgeDeletedNotes([ben.note('Plan').id]);
  await settle(ben, ada);
  await settle(other, ada, ben);
  expect(ada.notes()).toEqual(['Home/Plan: second', '(Personal/Plan (earlier version): first)']);
  expect(ben.notes()).toEqual([]);
});
