import { afterAll, beforeAll, expect, it } from 'vitest';
import { keychainItem } from '../../src/service/core/secrets/keychain.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop.stop());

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
