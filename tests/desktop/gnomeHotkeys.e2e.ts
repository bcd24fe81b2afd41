/*
 * Runs the application on a virtual desktop that calls itself GNOME and reads with gsettings what
 * it registers there. The test starts it with a hotkey, checks the list and the entry, runs the
 * entry's command by hand, then quits and expects an empty list.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startApplication } from './application.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const SETTINGS = 'org.gnome.settings-daemon.plugins.media-keys';
const ENTRY = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings/orvane/';

let desktop: VirtualDesktop;
const get = async (schema: string, key: string) =>
  (await desktop.run('gsettings', ['get', schema, key])).trim();
const keybindings = () => get(SETTINGS, 'custom-keybindings');

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  await prepareHome(desktop);
  desktop.env.XDG_CURRENT_DESKTOP = 'GNOME';
});
afterAll(() => desktop.stop());

it('puts the dictation hotkey among the keybindings of GNOME, and takes it away when it quits', async () => {
  const application = startApplication(desktop, [], { DICTATION_KEY: 'Control+Alt+K' });
  await application.waitFor('Press Control+Alt+K to dictate');
  expect(await keybindings()).toBe(`['${ENTRY}']`);
  expect(await get(`${SETTINGS}.custom-keybinding:${ENTRY}`, 'binding')).toBe("'<Control><Alt>k'");
  const command = (await get(`${SETTINGS}.custom-keybinding:${ENTRY}`, 'command')).slice(1, -1);
  // With --print-reply, dbus-send waits for an answer and fails if none comes. Without it, the
  // call would succeed even with nobody there to take it.
  await desktop.run('sh', ['-c', command.replace('dbus-send', 'dbus-send --print-reply')]);
  expect(await application.quit()).toBe(0);
  expect(await keybindings()).toBe('@as []');
});
