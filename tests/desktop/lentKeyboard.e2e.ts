/*
 * Plays an older desktop portal on the session bus and lets the real keyboard session talk to it.
 * The portal answers the calls that set up a session, writes down each key it is sent, and can
 * close the session from its side.
 */
import { once } from 'node:events';
import { Message, sessionBus, Variant } from '@jellybrick/dbus-next';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openKeyboardSession } from '../../src/service/text/remoteKeyboard/keyboardSession.ts';
import { PORTAL, PORTAL_PATH } from '../../src/shell/index.ts';
import { LENT_KEYBOARD } from './textDesktop.ts';
import { startVirtualDesktop } from './virtualDesktop.ts';

const SESSION = `${PORTAL_PATH}/session/ours`;
/**
 * Also the list of calls that are answered: a member that is not in it is left to others. Start
 * returns no token to restore, so the session's token has to be null.
 */
const RESULTS: Record<string, Record<string, Variant>> = {
  CreateSession: { session_handle: new Variant('s', SESSION) },
  SelectDevices: {},
  Start: { devices: new Variant('u', 1) },
};

/** As GNOME 43 and Plasma 5 have it: it remembers no answer, and takes keys by calls alone. */
async function startOldPortal() {
  const keys: string[] = [];
  const bus = sessionBus();
  onTestFinished(() => bus.disconnect());
  await once(bus, 'connect');
  const tell = (path: string, object: string, signal: string, signature: string, values: unknown[]) =>
    bus.send(Message.newSignal(path, `org.freedesktop.portal.${object}`, signal, signature, values));
  bus.addMethodHandler((message) => {
    const { member, sender, body } = message;
    if (member === 'NotifyKeyboardKeycode') {
      // The key code is the third argument and its state the fourth, so 42 with 1 becomes "42
      // down".
      keys.push(`${body[2]} ${body[3] === 1 ? 'down' : 'up'}`);
      bus.send(Message.newMethodReturn(message));
      return true;
    }
    const results = RESULTS[member];
    if (!results) return false;
    const { handle_token: token } = body.at(-1) as Record<string, Variant>;
    // The portal's rule for request paths: the sender ":1.42" becomes "1_42", followed by the
    // caller's token.
    const request = `${PORTAL_PATH}/request/${sender?.slice(1).replaceAll('.', '_')}/${token?.value}`;
    bus.send(Message.newMethodReturn(message, 'o', [request]));
    tell(request, 'Request', 'Response', 'ua{sv}', [0, results]);
    return true;
  });
  // The name is claimed once the handler stands, so no call can arrive before it.
  await bus.requestName(PORTAL, 0);
  return { keys, end: () => tell(SESSION, 'Session', 'Closed', 'a{sv}', [{}]) };
}

it('presses keys one by one where the desktop takes them only so, and hears when it takes no more', async () => {
  const desktop = await startVirtualDesktop({ compositor: false });
  onTestFinished(() => desktop.stop());
  desktop.enter();
  const portal = await startOldPortal();
  const onClosed = vi.fn();
  const session = await openKeyboardSession(LENT_KEYBOARD, { token: null, userMs: 60_000 }, onClosed);
  await session.press([42, 110]);
  // Keys go down in the order given and come up in the same order.
  expect([session.token, portal.keys]).toEqual([null, ['42 down', '110 down', '42 up', '110 up']]);
  portal.end();
  await expect.poll(() => onClosed.mock.calls.length).toBe(1);
});
