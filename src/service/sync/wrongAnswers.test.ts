// What a cloud can do that is mistaken, damaged or dishonest.
import { expect, it, onTestFinished, vi } from 'vitest';
import { startStandInCloud } from '../../../tests/servers/cloud/standInCloud.ts';
import { ADA, settle, syncEach, syncTestBed } from './testing/syncTestBed.ts';
import { TestDevice } from './testing/testDevice.ts';

/** Both hold the note "Plan". */
async function twoDevices() {
  const bed = syncTestBed();
  const a = await bed.syncing();
  a.write('Plan', 'first');
  await a.sync();
  const { log } = bed.cloud.user(ADA);
  const newestNote = () => log.since(0).findLast(({ kind }) => kind === 'note') ?? expect.unreachable();
  return { ...bed, a, b: await bed.syncing(), log, newestNote };
}

it('keeps its key when one answer denies it, and goes on when the next one does not', async () => {
  const { a, b, cloud } = await twoDevices();
  cloud.next(/sync\/keys/, () => Response.json({ message: 'maintenance' }));
  expect(await a.sync()).toMatchObject({ step: 'choose', error: { code: 'sync_not_set_up' } });
  a.edit('Plan', { content: 'second' });
  expect(await a.sync()).toMatchObject({ state: 'idle', error: null });
  await b.sync();
  expect(b.notes()).toEqual(['Personal/Plan: second']);
});

it('pulls on after a cursor that lies far ahead', async () => {
  const { a, b, cloud } = await twoDevices();
  a.edit('Plan', { content: 'second' });
  await a.sync();
  cloud.next(/pull/, async (answer) =>
    Response.json({ ...(await (await answer()).json()), cursor: Number.MAX_SAFE_INTEGER }),
  );
  await b.sync();
  a.edit('Plan', { content: 'third' });
  await syncEach(a, b);
  expect(b.notes()).toEqual(['Personal/Plan: third']);
});

it('goes on sending a note for which one answer gave a number that was never reached', async () => {
  const { a, b, cloud } = await twoDevices();
  b.edit('Plan', { content: 'second' });
  await b.sync();
  cloud.next(/pull/, async (answer) => {
    const page = await (await answer()).json();
    const changes = page.changes.map((change: object) => ({ ...change, seq: 9e15 }));
    return Response.json({ ...page, changes });
  });
  await a.sync();
  a.edit('Plan', { content: 'third' });
  await syncEach(a, b);
  expect(b.notes()).toEqual(['Personal/Plan: third']);
});

it('asks for less where a page is too large', async () => {
  const { a, b, cloud } = await twoDevices();
  a.edit('Plan', { content: 'second' });
  await a.sync();
  cloud.next(/pull/, () => new Response(`[${'{},'.repeat(200_000)}{}]`));
  expect([await b.sync(), b.notes()]).toMatchObject([{ state: 'idle' }, ['Personal/Plan: second']]);
});

it('sends again what the cloud has damaged, and says so where it is missing', async () => {
  const { a, b, log, newestNote, signedIn, join } = await twoDevices();
  a.edit('Plan', { content: 'second' });
  await a.sync();
  const plan = newestNote();
  log.store({ ...plan, body: `${plan.body?.slice(0, 30)}AAAA${plan.body?.slice(34)}` });
  await settle(b, a);
  for (const device of [a, b]) expect(device.notes()).toEqual(['Personal/Plan: second']);

  for (const record of log.since(0)) log.store({ ...record, body: `AAAA${record.body?.slice(4)}` });
  const c = await join(await signedIn());
  expect(await c.bridge.syncGetStatus()).toMatchObject({ error: { code: 'unreadable_records' } });
  await syncEach(a, c);
  expect([c.notes(), (await c.sync()).error]).toEqual([['Personal/Plan: second'], null]);
});

it('takes nothing for damaged that another device has sent under the key from before', async () => {
  const { a, log, newestNote } = await twoDevices();
  const late = newestNote();
  await a.bridge.syncDeleteSyncedData();
  await a.turnSyncOn();
  log.store(late);
  expect(await a.sync()).toMatchObject({ state: 'idle', error: null });
});

it("keeps what was written since, when a new device was given last month's text", async () => {
  const { a, cloud, log, newestNote, syncing } = await twoDevices();
  const old = newestNote();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30 * 86_400_000 });
  onTestFinished(() => void vi.useRealTimers());
  a.edit('Plan', { content: 'whole pages' });
  await a.sync();
  log.records.set(old.rid, old);
  cloud.received = [];
  const c = await syncing();
  c.edit('Plan', { title: 'My plan' });
  await settle(c, a);
  expect(a.notes()).toEqual(['Personal/My plan: first', '(Personal/Plan (earlier version): whole pages)']);
});

it('turns off though the cloud keeps an answer back', async () => {
  const cloud = await startStandInCloud();
  const a = new TestDevice(cloud.url);
  onTestFinished(async () => {
    await a.remove();
    await cloud.stop();
  });
  await a.signIn(ADA);
  await a.turnSyncOn();
  cloud.next(/pull/, () => new Promise(() => undefined));
  const pass = a.sync();
  await expect.poll(() => cloud.received?.some(({ url }) => url.pathname.endsWith('/pull'))).toBe(true);
  expect(await a.bridge.syncDisable()).toEqual({ success: true });
  expect(await pass).toMatchObject({ state: 'needs_setup', keysOnDevice: false });
});
