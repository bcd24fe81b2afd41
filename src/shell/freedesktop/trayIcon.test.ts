/*
 * Puts a `TrayIcon` on a virtual desktop's session bus, with a second connection, `panel`, playing
 * both the watcher and the program that draws the tray. The first test starts the icon before the
 * watcher's name exists, then claims that name and reads the icon, tooltip and menu back over the
 * bus. Both tests share the one desktop and the one `panel`, and the name stays claimed for the
 * second test.
 */
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { SessionBus } from './sessionBus.ts';
import { TrayIcon } from './trayIcon.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const RED_DOT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
  'base64',
);

let desktop: VirtualDesktop;
let panel: MessageBus;
/**
 * Bus names in the order in which icons registered; `ask` talks to the newest.
 */
const registered: string[] = [];

/** Asks the icon as a desktop's panel does. */
async function ask(
  path: string,
  member: string,
  signature: string,
  body: unknown[],
  of = MENU,
): Promise<unknown[]> {
  const destination = registered.at(-1) ?? '';
  const reply = await panel.call(new Message({ destination, path, interface: of, member, signature, body }));
  return reply?.body ?? [];
}
const property = async (name: string) => {
  const [value] = await ask(
    '/StatusNotifierItem',
    'Get',
    'ss',
    [ITEM, name],
    'org.freedesktop.DBus.Properties',
  );
  return (value as Variant).value;
};

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  panel = sessionBus();
  // Returning true tells the library that the message has been answered; false leaves it to the
  // library's own handling.
  panel.addMethodHandler((message) => {
    // A property is read with `Get`, whose arguments are the interface and then the property's
    // name, hence the second one.
    if (message.body[1] === 'IsStatusNotifierHostRegistered') {
      panel.send(Message.newMethodReturn(message, 'v', [new Variant('b', true)]));
      return true;
    }
    if (message.member !== 'RegisterStatusNotifierItem') return false;
    registered.push(String(message.body[0]));
    panel.send(Message.newMethodReturn(message));
    return true;
  });
});
afterAll(async () => {
  // Setup may have failed before either was assigned, so both calls are optional.
  panel?.disconnect();
  await desktop?.stop();
});

it('appears in a tray that starts after it, with its icon, its menu and their clicks', async () => {
  const bus = (await SessionBus.connect()) as SessionBus;
  const tray = new TrayIcon(bus, RED_DOT, 'Orvane');
  await tray.start();
  const clicks: string[] = [];
  tray.on('click', () => clicks.push('icon'));
  tray.setToolTip('Ready');
  tray.setMenu([
    { label: 'Listen_now', checked: true, click: () => clicks.push('listen') },
    { separator: true },
    { label: 'More', items: [{ label: 'Quit', enabled: false, click: () => clicks.push('quit') }] },
  ]);
  // Nobody owns the watcher's name yet: registering failed quietly inside `start`, and so did the
  // question for a host.
  expect(tray.isShown).toBe(false);
  // Claiming the name makes the bus announce a new owner, on which the icon registers by itself.
  // That takes several messages, so the result is waited for.
  await panel.requestName(WATCHER);
  await vi.waitFor(() => expect([registered.length, tray.isShown]).toEqual([1, true]));

  // One opaque red pixel, alpha first.
  expect(await property('IconPixmap')).toEqual([[1, 1, Buffer.from([255, 255, 0, 0])]]);
  expect(await property('ToolTip')).toEqual(['', [], 'Ready', '']);
  // From item 0, all levels down, with no choice of properties. The revision that comes first in
  // the answer is skipped.
  const [, layout] = await ask('/MenuBar', 'GetLayout', 'iias', [0, -1, []]);
  expect(plain(layout)).toEqual([
    0,
    { label: '', enabled: true, 'children-display': 'submenu' },
    [
      [1, { label: 'Listen__now', enabled: true, 'toggle-type': 'checkmark', 'toggle-state': 1 }, []],
      [2, { type: 'separator' }, []],
      [
        3,
        { label: 'More', enabled: true, 'children-display': 'submenu' },
        [[4, { label: 'Quit', enabled: false }, []]],
      ],
    ],
  ]);
  // Number 1 is "Listen_now", as the layout above has shown.
  await ask('/MenuBar', 'Event', 'isvu', [1, 'clicked', bus.variant('s', ''), 0]);
  await ask('/StatusNotifierItem', 'Activate', 'ii', [0, 0], ITEM);
  expect(clicks).toEqual(['listen', 'icon']);
  tray.close();
});

/** Values without the types around them. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain);
  if (value === null || typeof value !== 'object') return value;
  // A variant is known by these two fields and gives way to its value, which may hold further
  // variants.
  if ('signature' in value && 'value' in value) return plain(value.value);
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, plain(inner)]));
}

it('changes nothing once the session has ended', async () => {
  const bus = (await SessionBus.connect()) as SessionBus;
  const tray = new TrayIcon(bus, RED_DOT, 'Orvane');
  await tray.start();
  // Ends the connection under the icon, so the signal for the new tooltip has nowhere to go.
  bus.stop();
  expect(() => tray.setToolTip('Ended')).not.toThrow();
});
