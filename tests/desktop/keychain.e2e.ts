import { afterAll, beforeAll, expect, it } from 'vitest';
import { keychainItem } from '../../src/service/main/secrets/keychain.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const { DBUS_SESSION_BUS_ADDRESS } = process.env;
let desktop: VirtualDesktop;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  process.env.DBUS_SESSION_BUS_ADDRESS = desktop.env.DBUS_SESSION_BUS_ADDRESS;
});
afterAll(async () => {
  process.env.DBUS_SESSION_BUS_ADDRESS = DBUS_SESSION_BUS_ADDRESS;
  await desktop.stop();
});

it("keeps its key in the desktop's keychain", async () => {
  await desktop.run('sh', [
    '-c',
    "printf 'password\\n' | gnome-keyring-daemon --unlock --components=secrets",
  ]);
  expect(await keychainItem().read()).toBeNull();
  await keychainItem().write('the key');
  expect(await keychainItem().read()).toBe('the key');
  expect(await desktop.run('secret-tool', ['search', '--all', 'service', 'Orvane'])).toContain('the key');
});
