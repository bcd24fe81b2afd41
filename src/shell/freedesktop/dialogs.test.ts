import { join } from 'node:path';
import { Message, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { DesktopDialogs } from './dialogs.ts';

let desktop: VirtualDesktop;
const dialogs = new DesktopDialogs(() => undefined);

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  for (const name of ['DISPLAY', 'HOME', 'XDG_RUNTIME_DIR', 'DBUS_SESSION_BUS_ADDRESS']) {
    vi.stubEnv(name, desktop.env[name]);
  }
});
afterAll(async () => {
  await dialogs.stop();
  await desktop?.stop();
  vi.unstubAllEnvs();
});

/** Answers a dialog with one key, once it has the focus. */
async function press(key: string, title: string): Promise<void> {
  await vi.waitFor(
    async () => expect(await desktop.run('xdotool', ['getactivewindow', 'getwindowname'])).toBe(`${title}\n`),
    5000,
  );
  await desktop.key(key);
}

it('answers the button that was chosen, or the one that stands for closing', async () => {
  const box = {
    title: 'Delete',
    message: 'Delete <all> & more?',
    buttons: ['Yes', 'Later', 'No'],
    cancelButton: 2,
  };
  const closed = dialogs.message(box);
  await press('Escape', 'Delete');
  expect(await closed).toBe(2);
  const chosen = dialogs.message({ ...box, defaultButton: 1 });
  await press('Return', 'Delete');
  expect(await chosen).toBe(1);
});

it('asks for a file itself where the desktop has no dialog, and uses that of the desktop where it has one', async () => {
  const startAt = join(desktop.home, 'Grüße.md');
  const saved = dialogs.save({ title: 'Save', startAt });
  await press('Return', 'Save');
  expect(await saved).toBe(startAt);

  const portal = sessionBus();
  const requests: unknown[] = [];
  portal.addMethodHandler((message) => {
    const [, title, options] = message.body as [string, string, Record<string, Variant>];
    requests.push([message.member, title, options.multiple?.value, options.filters?.value]);
    const request = `/request/${message.sender.slice(1).replaceAll('.', '_')}/${options.handle_token?.value}`;
    portal.send(Message.newMethodReturn(message, 'o', [message.path + request]));
    const uris = new Variant('as', ['file:///tmp/a%20b.wav', 'file:///tmp/c.mp3']);
    const answer = Message.newSignal(
      message.path + request,
      'org.freedesktop.portal.Request',
      'Response',
      'ua{sv}',
      [0, { uris }],
    );
    portal.send(answer);
    return true;
  });
  await portal.requestName('org.freedesktop.portal.Desktop');
  const filters = [{ name: 'Sound', extensions: ['wav', 'mp3'] }];
  expect(await dialogs.open({ title: 'Import', multiple: true, filters })).toEqual([
    '/tmp/a b.wav',
    '/tmp/c.mp3',
  ]);
  expect(requests).toEqual([
    [
      'OpenFile',
      'Import',
      true,
      [
        [
          'Sound',
          [
            [0, '*.wav'],
            [0, '*.mp3'],
          ],
        ],
      ],
    ],
  ]);
  portal.disconnect();
});
