import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const HELPER = new URL('../../resources/bin/linux-fast-paste', import.meta.url).pathname;
const OBJECT = '/org/freedesktop/portal/desktop';
const KEYSYMS: Record<number, string> = { 65505: 'Shift', 65507: 'Control', 65379: 'Insert', 118: 'v' };

let desktop: VirtualDesktop;
let bus: MessageBus;
/** What the user answers: 0 agrees, 1 refuses. */
let answer = 0;
let tokens: unknown[] = [];
let keys: string[] = [];

/** Stands for the part of a Wayland desktop that presses keys for programs that the user agreed to. */
function servePortal(message: Message): boolean {
  // Returning true tells the bus library that the message has been answered; false leaves messages
  // for other paths to it.
  const { member, body, path, sender } = message;
  if (path === OBJECT && member === 'NotifyKeyboardKeysym') {
    keys.push(`${KEYSYMS[Number(body[2])]} ${body[3] === 1 ? 'down' : 'up'}`);
    bus.send(Message.newMethodReturn(message));
    return true;
  }
  if (path !== OBJECT) return false;
  const options = body.at(-1) as Record<string, Variant>;
  if (member === 'SelectDevices') tokens.push(options.restore_token?.value ?? null);
  // The portal's rule for request paths: a sender ":1.42" with the token "t" gives
  // "request/1_42/t". The caller can work this out beforehand and listen there before it calls.
  const request = `${OBJECT}/request/${sender?.slice(1).replaceAll('.', '_')}/${options.handle_token?.value}`;
  bus.send(Message.newMethodReturn(message, 'o', [request]));
  const results = {
    CreateSession: { session_handle: new Variant('s', `${OBJECT}/session/1`) },
    Start: { devices: new Variant('u', 1), restore_token: new Variant('s', 'next-token') },
  }[member];
  // The user's refusal belongs to Start alone; the other steps succeed with 0, so that the helper
  // gets as far as asking.
  const response = [member === 'Start' ? answer : 0, results ?? {}];
  bus.send(Message.newSignal(request, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', response));
  return true;
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  bus = sessionBus({ busAddress: desktop.env.DBUS_SESSION_BUS_ADDRESS as string });
  await once(bus, 'connect');
  bus.addMethodHandler(servePortal);
  // The name is taken after the handler is in place, so that whoever finds the portal also gets an
  // answer.
  await bus.requestName('org.freedesktop.portal.Desktop', 0);
});
afterAll(async () => {
  bus.disconnect();
  await desktop.stop();
});
beforeEach(() => {
  answer = 0;
  tokens = [];
  keys = [];
});

const press = (...args: string[]) =>
  new Promise((resolve) => {
    // Resolves for a failing exit code too, so that a refusal can be compared as [3, ''] and does
    // not reject.
    const child = execFile(HELPER, ['--portal', ...args], { env: desktop.env }, (_, output) =>
      resolve([child.exitCode, output.trim()]),
    );
  });

it.each([
  [[], ['Control down', 'v down', 'v up', 'Control up']],
  [['--shift-insert'], ['Shift down', 'Insert down', 'Insert up', 'Shift up']],
])('presses the keys %j and prints the token for the next time', async (args, expected) => {
  expect(await press(...args, '--restore-token', 'kept')).toEqual([0, 'next-token']);
  expect([tokens, keys]).toEqual([['kept'], expected]);
});

it('says when the user refuses, and presses nothing', async () => {
  answer = 1;
  expect(await press()).toEqual([3, '']);
  expect([tokens, keys]).toEqual([[null], []]);
});
