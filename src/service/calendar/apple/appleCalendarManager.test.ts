import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { calendarTestBed } from '../testing/calendarTestBed.ts';

const bed = calendarTestBed();
const at = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
const say = (message: object) => `echo '${JSON.stringify(message)}'`;
const permission = (status: string) => say({ type: 'permission', status });
const snapshot = (...ids: string[]) =>
  say({
    type: 'snapshot',
    calendars: [{ id: 'home', title: 'Home', source_name: 'iCloud' }],
    events: ids.map((id) => ({
      id,
      calendar_id: 'home',
      start: at(0),
      end: at(30),
      url: 'https://example.org/call',
    })),
  });

function startWith(...lines: string[]) {
  const program = join(bed.storage.userData, 'listener');
  writeFileSync(program, ['#!/bin/sh', ...lines].join('\n'), { mode: 0o755 });
  return bed.start({
    platform: 'darwin',
    findHelper: (name) => (name.endsWith('listener') ? program : null),
  });
}

test('connects once the user has allowed it, follows the calendars, and lets go when access is withdrawn', async () => {
  const { call, calendar, reminded } = await startWith(
    ...[permission('notDetermined'), 'echo rubbish', permission('granted'), snapshot('a')],
    ...['read line', snapshot('a', 'b'), 'read line', permission('denied'), 'read line'],
  );
  expect(await Promise.all([call('acalConnect'), call('acalConnect')])).toEqual([
    { success: true },
    { success: true },
  ]);
  expect(await call('acalGetConnectionStatus')).toEqual({ connected: true, sourceNames: ['iCloud'] });
  calendar.onWakeFromSleep();
  await expect.poll(() => reminded).toEqual(['a', 'b']);
  calendar.onWakeFromSleep();
  await expect.poll(bed.events).toEqual([]);
});

test.each([
  ['denied', [permission('denied'), 'read line']],
  ['denied', ['exit 1']],
  ['snapshot-failed', [permission('granted'), say({ type: 'snapshot' }), 'read line']],
])('a connect fails as %s', async (reason, lines) => {
  expect(await (await startWith(...lines)).call('acalConnect')).toEqual({ success: false, reason });
});

test('a connect is answered when the listener is stopped, missing, or of another platform', async () => {
  const { call, calendar } = await startWith('read line');
  const waiting = call('acalConnect');
  calendar.stop();
  const missing = await bed.start({ platform: 'darwin', findHelper: () => null });
  expect([
    await waiting,
    await missing.call('acalConnect'),
    await (await bed.start()).call('acalConnect'),
  ]).toMatchObject(
    ['stopped', 'helper-missing', 'unsupported'].map((reason) => ({ success: false, reason })),
  );
});

test('a listener that has died is started again', async () => {
  const { call } = await startWith(
    permission('granted'),
    `[ "$1" ] && ${snapshot('a')} && exit 1`,
    snapshot('b'),
    'read line',
  );
  await call('acalConnect');
  await expect.poll(bed.events).toEqual(['b']);
});
