/*
 * Runs ScreenReader against a made-up message bus and compares the calls it makes there. The bus
 * keeps the listeners that the reader registers, so a test first waits until the notice was sent
 * and then plays the desktop's part by signalling an answer.
 */
import { expect, test } from 'vitest';
import { ScreenReader } from './screenReader.ts';

type Signal = { body: unknown[] };

/** A desktop whose notifications get the number 7. */
function makeDesktop({ isReading = true } = {}) {
  const listeners = new Map<string, (signal: Signal) => void>();
  const calls: { member: string; body?: unknown[] }[] = [];
  const bus = {
    async call(call: { member: string; body?: unknown[] }) {
      // Answered but not recorded, so a reader that only looks whether it is wanted leaves the
      // list of calls empty.
      if (call.member === 'Get') return [{ value: isReading }];
      calls.push(call);
      return [7];
    },
    async listen(_interface: string, member: string, run: (signal: Signal) => void) {
      listeners.set(member, run);
      return () => undefined;
    },
    variant: (_signature: string, value: unknown) => value,
    stop: () => undefined,
  };
  const reader = new ScreenReader({
    connect: async () => bus as never,
    leaveNotifications: async () => void calls.push({ member: 'leave' }),
  });
  const members = () => calls.map(({ member }) => member);
  const signal = ([member, ...body]: readonly [string, ...unknown[]]) => listeners.get(member)?.({ body });
  return { reader, calls, members, signal };
}

const QUESTION = { title: 'Cancelled', details: '', buttons: ['Undo', 'Open'] };

test('a notice is told only while a screen reader is on', async () => {
  const silent = makeDesktop({ isReading: false });
  expect(await silent.reader.tell(QUESTION)).toBeNull();
  expect(silent.calls).toEqual([]);

  const { reader, calls } = makeDesktop();
  await reader.tell({ title: 'Not heard', details: 'Check your microphone.', buttons: [] });
  // Arguments 3 to 5 of Notify are the summary, the body and the actions.
  expect(calls[0]?.body?.slice(3, 6)).toEqual(['Not heard', 'Check your microphone.', []]);
});

test.each([
  [['ActionInvoked', 7, '1'], 1],
  [['ActionInvoked', 7, 'default'], 0],
  [['NotificationClosed', 7, 2], 'closed'],
] as const)('a notice with buttons waits, and with %j it is answered by %j', async (signal, answer) => {
  const desktop = makeDesktop();
  const told = desktop.reader.tell(QUESTION);
  await expect.poll(desktop.members).toEqual(['Notify']);
  // Actions are a flat list of key and label in turn. Buttons have their index as key, and
  // 'default' carries the first label, which is why it is answered by 0.
  expect(desktop.calls[0]?.body?.[5]).toEqual(['default', 'Undo', '0', 'Undo', '1', 'Open']);
  // Belongs to notification 8, not 7, and must be passed over; taken as an answer it would give 0
  // where 1 or 'closed' is expected.
  desktop.signal([signal[0], 8, '0']);
  desktop.signal(signal);
  expect(await told).toBe(answer);
  expect(desktop.members().includes('leave')).toBe(answer !== 'closed');
});

test.each([
  ['the next one', (reader: ScreenReader) => reader.tell(null)],
  ['the end of the program', (reader: ScreenReader) => reader.stop()],
])('a notice that waits, or is about to, is taken away by %s', async (_what, withdraw) => {
  const desktop = makeDesktop();
  // The second round withdraws without waiting for Notify, and must still end with null and the
  // same two calls.
  for (const isShown of [true, false]) {
    const told = desktop.reader.tell(QUESTION);
    if (isShown) await expect.poll(desktop.members).toEqual(['Notify']);
    await withdraw(desktop.reader);
    expect(await told).toBeNull();
    expect(desktop.members()).toEqual(['Notify', 'CloseNotification']);
    desktop.calls.length = 0;
  }
});
