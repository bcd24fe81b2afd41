import { join } from 'node:path';
import { Message, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { delay } from '../../shared/async/delay.ts';
import { DesktopDialogs } from './dialogs.ts';

let desktop: VirtualDesktop;
const dialogs = new DesktopDialogs(() => undefined);

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(async () => {
  await dialogs.stop();
  await desktop?.stop();
});

/** Answers a dialog with one key, again and again: one that has just appeared may not listen yet. */
async function answer<Choice>(dialog: Promise<Choice>, title: string, key: string): Promise<Choice> {
  let open = true;
  const choice = dialog.finally(() => {
    open = false;
  });
  while (open) {
    const active = await desktop.run('xdotool', ['getactivewindow', 'getwindowname']).catch(() => '');
    if (active === `${title}\n`) await desktop.key(key);
    await delay(50);
  }
  return choice;
}

it('answers the button that was chosen, or the one that stands for closing', async () => {
  const box = {
    title: 'Delete',
    message: 'Delete <all> & more?',
    buttons: ['Yes', 'Later', 'No'],
    cancelButton: 2,
  };
  expect(await answer(dialogs.message(box), 'Delete', 'Escape')).toBe(2);
  expect(await answer(dialogs.message({ ...box, defaultButton: 1 }), 'Delete', 'Return')).toBe(1);
});

it('takes its dialogs along when it ends', async () => {
  const ending = new DesktopDialogs(() => undefined);
  const box = ending.message({ title: 'Forgotten', message: 'Nobody is left to hear the answer' });
  const isOpen = () => desktop.run('xdotool', ['search', '--name', 'Forgotten']).then(Boolean, () => false);
  await expect.poll(isOpen).toBe(true);
  await ending.stop();
  expect(await box).toBe(0);
  await expect.poll(isOpen).toBe(false);
});

it('uses the file dialogs of the desktop, and others where it has none', async () => {
  const portal = sessionBus();
  const requests: unknown[] = [];
  let hasFileDialogs = false;
  portal.addMethodHandler((message) => {
    if (!hasFileDialogs) return false;
    const [, title, options] = message.body as [string, string, Record<string, Variant>];
    requests.push([message.member, title, options.multiple?.value, options.filters?.value]);
    const request = `${message.path}/request/${message.sender.slice(1).replaceAll('.', '_')}/${options.handle_token?.value}`;
    const chosen = { uris: new Variant('as', ['file:///tmp/a%20b.wav', 'file:///tmp/c.mp3']) };
    portal.send(Message.newMethodReturn(message, 'o', [request]));
    portal.send(
      Message.newSignal(request, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [0, chosen]),
    );
    return true;
  });
  await portal.requestName('org.freedesktop.portal.Desktop');

  const startAt = join(desktop.home, 'Grüße.md');
  expect(await answer(dialogs.save({ title: 'Save', startAt }), 'Save', 'Return')).toBe(startAt);
  hasFileDialogs = true;
  const filters = [{ name: 'Sound', extensions: ['wav', 'mp3'] }];
  expect(await dialogs.open({ title: 'Import', multiple: true, filters })).toEqual([
    '/tmp/a b.wav',
    '/tmp/c.mp3',
  ]);
  const patterns = [
    [0, '*.wav'],
    [0, '*.WAV'],
    [0, '*.mp3'],
    [0, '*.MP3'],
  ];
  expect(requests).toEqual([['OpenFile', 'Import', true, [['Sound', patterns]]]]);
  portal.disconnect();
});
