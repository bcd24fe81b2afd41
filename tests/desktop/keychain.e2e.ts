/*
 * Checks the keychain item against the keyring of a virtual desktop. The unlocked keyring first
 * yields null, then the written key reads back, and secret-tool has to find it too, from outside
 * the item's own code.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { keychainItem } from '../../src/service/core/secrets/keychain.ts';
import { unlockKeyring } from './unlockKeyring.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop.stop());

it("keeps its key in the desktop's keychain", async () => {
  await unlockKeyring(desktop);
  expect(await keychainItem().read()).toBeNull();
  await keychainItem().write('the key');
  expect(await keychainItem().read()).toBe('the key');
  expect(await desktop.run('secret-tool', ['search', '--all', 'service', 'Orvane'])).toContain('the key');
});
