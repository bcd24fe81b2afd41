/*
 * Starts the application on a virtual desktop and plays the panel that shows tray icons. The setup
 * claims the watcher's name on the session bus, and an icon that registers leaves its own bus name
 * in a shared variable. Menu calls then go to that name, so the first test waits until it is
 * filled. The second test needs no icon and checks that an outdated autostart entry is rewritten.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startApplication } from './application.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let panel: MessageBus;
let icon = '';

/** A desktop's panel, as far as icons in it see one. */
beforeAll(async () => {
  desktop = await startVirtualDesktop({ sound: true });
  await prepareHome(desktop);
  // Before sessionBus(), which looks for the bus in the environment of this process.
  desktop.enter();
  panel = sessionBus();
  panel.addMethodHandler((message) => {
    if (message.member !== 'RegisterStatusNotifierItem') return false;
    icon = String(message.body[0]);
    panel.send(Message.newMethodReturn(message));
    return true;
  });
  await panel.requestName('org.kde.StatusNotifierWatcher');
});
afterAll(async () => {
  panel?.disconnect();
  await desktop?.stop();
});

async function askMenu(member: string, signature: string, ...body: unknown[]): Promise<unknown[]> {
  const call = { destination: icon, path: '/MenuBar', interface: 'com.canonical.dbusmenu' };
  return (await panel.call(new Message({ ...call, member, signature, body })))?.body ?? [];
}

type Entry = [id: number, properties: Record<string, Variant<string>>];

/** Every entry's text with its number. */
async function entries(): Promise<Map<string, number>> {
  const [, layout] = (await askMenu('GetLayout', 'iias', 0, -1, [])) as [
    number,
    [...Entry, Variant<Entry>[]],
  ];
  // Covers the entries at the top level alone. One without a label is filed under an empty text,
  // and of two with the same text the later number stays.
  return new Map(layout[2].map(({ value: [id, { label }] }) => [label?.value ?? '', id]));
}
async function choose(text: string): Promise<void> {
  // Waiting also checks the choice before: 'Stop listening' shows up once listening has started.
  // The number is then looked up afresh, as the menu may have been rebuilt.
  await expect.poll(async () => [...(await entries()).keys()]).toContain(text);
  await askMenu('Event', 'isvu', (await entries()).get(text), 'clicked', new Variant('s', ''), 0);
}

it('dictates, hides the pill and quits from the tray', async () => {
  const application = startApplication(desktop);
  await application.waitFor('Ready for input');
  await expect.poll(() => icon).not.toBe('');
  await choose('Start listening');
  await choose('Stop listening');
  await choose('Hide Dictation Panel');
  await choose('Show Dictation Panel');
  await choose('Quit Orvane');
  expect(await application.ended()).toBe(0);
});

it('has the entry for the login start what is here now', async () => {
  const entry = join(desktop.env.XDG_CONFIG_HOME ?? '', 'autostart/orvane.desktop');
  mkdirSync(join(entry, '..'), { recursive: true });
  writeFileSync(entry, '[Desktop Entry]\nExec="/gone/Orvane.AppImage" --hidden\n');
  const application = startApplication(desktop);
  await application.waitFor('Re-pointed the launch-at-login entry');
  const start = new URL('../../scripts/start', import.meta.url).pathname;
  // The dead path is replaced, and the --hidden after it is kept.
  expect(readFileSync(entry, 'utf8')).toContain(`Exec="${start}" --hidden`);
  expect(await application.quit()).toBe(0);
});
