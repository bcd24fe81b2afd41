import { cpSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { refusal } from '../../../tests/servers/cloud/standInCloud.ts';
import { OFF_STATUS } from '../../shared/account/offStatus.ts';
import { generateKeyPair, toText, wrapForPublicKey } from './crypto/sealing.ts';
import { decodeRecoveryKey, unwrapWithRecovery } from './crypto/typedKeys.ts';
import { backOffMs, SyncSchedule } from './syncSchedule.ts';
import { syncTroubleOf } from './syncTrouble.ts';
import { ADA, BEN, syncEach, syncTestBed } from './testing/syncTestBed.ts';
import { TestDevice } from './testing/testDevice.ts';

it('starts only once the recovery key is confirmed, and tells the cloud no word and no key', async () => {
  const { cloud, signedIn, foundTeam } = syncTestBed();
  const a = await signedIn();
  a.write('Zyzzyva', 'Quetzalcoatl', 'Xylophone');
  a.database.dictionary.setDictionary(['Jabberwock']);
  const { recoveryKey = '' } = await a.bridge.syncEnable();
  // The key has not been confirmed yet, so after a restart syncEnable has to hand out the same
  // recovery key and not a new one. Typing the whole key back does not count as confirmation and
  // gives a mismatch.
  await a.restart();
  a.savesTo = join(a.userData, 'key.txt');
  expect([
    await a.bridge.syncEnable(),
    await a.bridge.syncSaveRecoveryKey(),
    await a.bridge.syncConfirmRecoverySaved(recoveryKey),
  ]).toEqual([{ success: true, recoveryKey }, { success: true }, { success: false, error: 'mismatch' }]);
  // The mask 0o777 drops the file type bits from the mode and leaves the permissions; 0o600 lets
  // the owner alone read and write the saved key.
  expect([readFileSync(a.savesTo, 'utf8').includes(recoveryKey), statSync(a.savesTo).mode & 0o777]).toEqual([
    true,
    0o600,
  ]);
  expect(await a.sync()).toMatchObject({ state: 'needs_setup', step: 'confirm_recovery' });
  await a.turnSyncOn();
  await a.sync();
  await foundTeam(a);
  await a.bridge.syncShareFolder(a.folderId('Xylophone'));
  await syncEach(a, a);

  const user = cloud.user(ADA);
  const keys = [
    decodeRecoveryKey(recoveryKey),
    unwrapWithRecovery(user.wrappedByRecovery ?? '', decodeRecoveryKey(recoveryKey), user.id),
  ];
  const texts = cloud.received?.map(({ url, body }) => `${url} ${body}`).join() ?? '';
  // Keys and sealed data travel as base64url, so a plain text search would miss a secret inside
  // them. Each run of 20 or more such characters is therefore decoded as well and searched as raw
  // bytes.
  const told = Buffer.concat([
    Buffer.from(texts),
    ...(texts.match(/[\w-]{20,}/g) ?? []).map((piece) => Buffer.from(piece, 'base64url')),
  ]);
  // The dictionary word lacks its first letter, so it is found whether it was sent with a capital
  // or not.
  const words = [
    'Zyzzyva',
    'Quetzalcoatl',
    'Xylophone',
    'abberwock',
    a.note('Zyzzyva').client_note_id,
    recoveryKey,
  ];
  // What the filter leaves are the secrets that were found, so a failure names them.
  expect([...words, ...keys, ...keys.map(toText)].filter((secret) => told.includes(secret))).toEqual([]);
  // A word that does reach the cloud has to turn up, or an empty recording would pass the check
  // above.
  expect(told.includes('Acme')).toBe(true);
});

it('gives the account key to no swapped device key, and takes none that the cloud made up', async () => {
  const { cloud, syncing, signedIn } = syncTestBed();
  const [a, b] = [await syncing(), await signedIn(ADA, { runsByItself: true })];
  const { pairingCode = '' } = await b.bridge.syncRequestApproval();
  const { pending, approved } = cloud.user(ADA);
  // The default is evaluated only if no device is pending, and then fails the test at once.
  const [asking = expect.unreachable()] = pending.values();
  // The request keeps its id but carries another public key. The right pairing code must not be
  // enough then, because the account key would be wrapped for whoever holds that other key.
  pending.set(asking.id, { ...asking, publicKey: generateKeyPair().publicKey });
  expect(await a.bridge.syncApproveDevice(asking.id, pairingCode)).toMatchObject({
    error: 'pairing_mismatch',
  });

  pending.set(asking.id, asking);
  // The made-up key is wrapped for the device's real public key, so unwrapping alone would not
  // expose it. That leaves the approval proof, which here has the right length for 32 bytes in
  // base64url (43 characters) but was not derived from the pairing code.
  const wrappedForDevice = wrapForPublicKey(Buffer.alloc(32), asking.publicKey);
  approved.set(asking.id, { ...asking, wrappedForDevice, approvalProof: 'A'.repeat(43) });
  const status = expect.poll(() => b.bridge.syncGetStatus());
  await status.toMatchObject({ state: 'locked', error: { code: 'approval_invalid' } });
  // The refused approval leaves the device waiting with its code still good, and the code may be
  // typed in lower case.
  await a.bridge.syncApproveDevice(asking.id, pairingCode.toLowerCase());
  await expect.poll(() => b.bridge.syncGetStatus()).toMatchObject({ state: 'idle', error: null });
});

it('notices an account that was set up anew, and uploads everything under the new key', async () => {
  const { syncing, recoveryKeys } = syncTestBed();
  const [a, b] = [await syncing(), await syncing()];
  b.write('Plan');
  await b.sync();
  await a.bridge.syncDeleteSyncedData();
  const newKey = await a.turnSyncOn();
  // The cloud does hold keys, just not those of this device, hence accountHasKeys is true while
  // the step goes back to the choice.
  expect(await b.sync()).toMatchObject({
    step: 'choose',
    accountHasKeys: true,
    error: { code: 'sync_not_set_up' },
  });
  expect(await b.bridge.syncUnlockWithRecovery(recoveryKeys.get(ADA) ?? '')).toMatchObject({
    error: 'wrong_recovery_key',
  });
  await b.bridge.syncUnlockWithRecovery(newKey);
  await syncEach(b, a);
  expect(a.notes()).toEqual(['Personal/Plan: ']);

  // With its key file unreadable the device has to set up sync from the start, although its
  // database still remembers earlier uploads.
  writeFileSync(join(a.userData, 'sync-keys.json'), 'damaged');
  await a.restart();
  await b.bridge.syncDeleteSyncedData();
  await b.bridge.syncUnlockWithRecovery(await a.turnSyncOn());
  // Records that were uploaded under the earlier key have to count as waiting again, or they would
  // be missing from the account under the new one.
  expect((await a.bridge.syncGetStatus()).pending).toBe(4);
});

it('fills an erased database again, and deletes nothing elsewhere', async () => {
  const a = await syncTestBed().syncing();
  a.write('Plan');
  await a.sync();
  await a.halt();
  // The keys lie outside the database and survive. The device thus comes back able to sync but
  // without notes, and that absence must not be uploaded as deletions.
  rmSync(join(a.userData, 'transcriptions.db'));
  await a.restart();
  await a.sync();
  expect(a.notes()).toEqual(['Personal/Plan: ']);
});

it('notices after an erased database that the account was set up anew, though it holds no record yet', async () => {
  const { syncing } = syncTestBed();
  const [a, b] = [await syncing(), await syncing()];
  await b.halt();
  rmSync(join(b.userData, 'transcriptions.db'));
  await b.restart();
  // The new account is still empty, so no record can give the change away; it has to show in the
  // keys themselves.
  await a.bridge.syncDeleteSyncedData();
  await a.turnSyncOn();
  expect(await b.sync()).toMatchObject({ step: 'choose', error: { code: 'sync_not_set_up' } });
});

it('rests when signed out, registers again after a sign-in, and starts afresh for another person', async () => {
  const { cloud, syncing } = syncTestBed();
  const a = await syncing();
  cloud.revoke(a.account.getAccount()?.deviceId ?? '');
  expect(await a.sync()).toMatchObject({
    state: 'off',
    reason: 'signed_out',
    error: { code: 'unauthorized' },
    trouble: 'signed_out',
  });
  // Signing in as the same person is enough to go on: the keys stayed on the device and no
  // recovery key is asked for.
  await a.signIn(ADA);
  expect([await a.sync(), await a.bridge.syncListPendingDevices()]).toMatchObject([
    { state: 'idle', reason: null, trouble: null },
    { selfApproved: true },
  ]);
  await a.bridge.accountSignOut();
  await a.signIn(BEN);
  // The other person's keys are gone from the device at once, but accountHasKeys comes from a
  // request to the cloud, so the status is polled.
  await expect
    .poll(() => a.bridge.syncGetStatus())
    .toMatchObject({ step: 'choose', keysOnDevice: false, accountHasKeys: false });
});

it('says that a home no longer syncs whose keychain is another, as on a new computer', async () => {
  const { cloud, syncing } = syncTestBed();
  const [a, moved] = [await syncing(), new TestDevice(cloud)];
  onTestFinished(() => moved.remove());
  // Both devices are halted first, so no file is in use or changes while the home is copied.
  await Promise.all([a.halt(), moved.halt()]);
  cpSync(a.userData, moved.userData, { recursive: true });
  await moved.restart();
  expect(await moved.bridge.syncGetStatus()).toMatchObject({ state: 'off', trouble: 'signed_out' });

  await a.restart();
  // Sync is turned off before the sign-out, so being signed out is what the user wanted and no
  // trouble is shown.
  await a.bridge.syncDisable();
  await a.bridge.accountSignOut();
  expect(await a.bridge.syncGetStatus()).toMatchObject({ state: 'off', trouble: null });
});

it('puts nobody else’s notes into an account unasked', async () => {
  const { cloud, syncing } = syncTestBed();
  const a = await syncing();
  a.write('Diary');
  await a.sync();
  await a.bridge.accountSignOut();
  await a.signIn(BEN);
  const refusal = { error: 'notes_of_another_account', notes: 1 };
  // Both ways of getting a key are refused while the notes belong to the first account, and the
  // answer tells how many there are.
  expect([await a.bridge.syncEnable(), await a.bridge.syncUnlockWithRecovery('')]).toMatchObject([
    refusal,
    refusal,
  ]);
  expect(cloud.user(BEN).wrappedByRecovery).toBeUndefined();
  await a.bridge.syncAdoptNotes();
  await a.turnSyncOn();
  expect(await a.sync()).toMatchObject({ state: 'idle', pending: 0 });
  expect(
    cloud
      .user(BEN)
      .log.since(0)
      .map(({ kind }) => kind),
  ).toContain('note');
});

it.each([
  ['is told of a full storage at once', { error: { code: 'storage_full', message: '' } }, 1, 'storage_full'],
  ['waits for the network', { error: { code: 'network', message: '' } }, 9, null],
  ['is told after days without a pass', { lastSyncedAt: 0 }, 3, 'failing'],
  ['waits after a holiday', { lastSyncedAt: 0 }, 1, null],
] as const)('whoever syncs %s', (_, status, failures, trouble) => {
  // Now is day ten, so a lastSyncedAt of 0 means ten days without a pass. Three failures then
  // count as trouble, but a single one does not, as a computer just switched on after a holiday
  // has hardly tried yet.
  const now = 10 * 86_400_000;
  // The row's own status is spread last, so its lastSyncedAt of 0 replaces the recent one.
  const failed = { ...OFF_STATUS, state: 'error', lastSyncedAt: now, ...status } as const;
  expect(syncTroubleOf(failed, failures, now)).toBe(trouble);
});

it('syncs on a device that may not approve itself, until another takes its code', async () => {
  const { cloud, syncing } = syncTestBed();
  const a = await syncing();
  a.write('Plan');
  await a.sync();
  cloud.allowsSelfApproval = false;
  const b = await syncing();
  const { selfApproved, selfPairingCode } = await b.bridge.syncListPendingDevices();
  // Lacking approval does not keep the device from syncing: it has the note already and merely
  // shows a code for another device to take.
  expect([selfApproved, b.notes()]).toEqual([false, ['Personal/Plan: ']]);
  await a.bridge.syncApproveDevice(b.account.getAccount()?.deviceId ?? '', selfPairingCode ?? '');
  expect(await b.bridge.syncListPendingDevices()).toMatchObject({
    selfApproved: true,
    selfPairingCode: null,
  });
});

it('turns nothing on where keys cannot be sealed', async () => {
  const a = await syncTestBed().signedIn(ADA, { hasKeychain: false });
  expect(await a.bridge.syncEnable()).toMatchObject({ error: 'secure_storage_unavailable' });
});

it('waits out a busy cloud, splits what is too large, and takes no foreign page for an answer', async () => {
  const { cloud, syncing } = syncTestBed();
  const a = await syncing();
  for (const size of [1, 1, 9000, 1, 1]) a.write('Note', 'x'.repeat(size));
  // The note of 9000 characters is over the limit even when sent alone, so it stays as the one
  // pending record while the four small ones go through.
  cloud.maxPushBytes = 3000;
  // A Retry-After of 2 seconds gives a wait of 2000 ms; an empty header falls back to 1000 ms.
  for (const wait of ['2', '']) cloud.next(/push/, () => refusal(503, 'busy', { 'retry-after': wait }));
  expect([await a.sync(), a.sleeps]).toMatchObject([{ state: 'idle', pending: 1 }, [2000, 1000]]);
  // That is 20 days in seconds. Such a wait is not slept through inside a pass: the pass ends as
  // busy and the number of sleeps stays at two.
  cloud.next(/push/, () => refusal(503, 'busy', { 'retry-after': '1728000' }));
  a.write('Other');
  expect([await a.sync(), a.sleeps.length]).toMatchObject([{ error: { code: 'busy' } }, 2]);
  for (const place of [/keys/, /pull/]) {
    // A web page in place of JSON, as a network's login page would send, must not be read as an
    // account without keys, which would send the user back to setup.
    cloud.next(place, () => new Response('<html>'));
    expect(await a.sync()).toMatchObject({
      state: 'error',
      error: { code: 'bad_response' },
      keysOnDevice: true,
    });
  }
});

it('syncs at once, when writes have settled, and ever later after failures', () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const passes: unknown[] = [];
  const schedule = new SyncSchedule({
    runPass: (reason) => void passes.push([reason, Date.now()]),
    checkApproval: async () => undefined,
    // Writing goes on until 7500 ms and then stops, so the pass for it comes five seconds later,
    // at 12,500.
    lastChangeMark: () => Math.min(Date.now(), 7500),
    waitingBytes: () => 0,
  });
  schedule.enter('syncing');
  vi.advanceTimersByTime(30_000);
  schedule.enter('resting');
  // A resting schedule must ignore a request for a next pass, so no timer may be left.
  schedule.nextPassIn(1);
  expect([passes, vi.getTimerCount()]).toEqual([
    [
      ['timer', 0],
      ['local-write', 12_500],
    ],
    0,
  ]);
  // The wait doubles with each failure in a row: 2, 4, 8, 16 minutes. The fifth would be 32 and is
  // capped at 30.
  expect([1, 2, 4, 5].map((failures) => backOffMs(failures, 0) / 60_000)).toEqual([2, 4, 16, 30]);
  // A longer wait asked for by the cloud wins over the cap.
  expect(backOffMs(1, 3_600_000)).toBe(3_600_000);
});

it.each([
  ['every ten seconds', 4000, [0, 12_500, 22_500, 32_500, 42_500, 52_500]],
  ['less often where that sends a long transcript', 200_000, [0, 27_500, 52_500]],
])('syncs %s while somebody writes without a pause', (_, bytes, times) => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const passes: number[] = [];
  // The change mark moves with the clock, so the writes never settle and the passes have to come
  // from the upper limit on waiting: 10 seconds apart for 4000 bytes, 25 for 200,000.
  const schedule = new SyncSchedule({
    runPass: () => void passes.push(Date.now()),
    checkApproval: async () => undefined,
    lastChangeMark: Date.now,
    waitingBytes: () => bytes,
  });
  schedule.enter('syncing');
  vi.advanceTimersByTime(59_000);
  schedule.enter('resting');
  expect(passes).toEqual(times);
});
