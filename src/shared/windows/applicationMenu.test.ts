/*
 * Checks the control panel's menu on three platforms: the settings shortcut, and the entries for
 * inspecting pages, which a packaged build must lack.
 */
import { expect, it } from 'vitest';
import { controlPanelMenu, type MenuEntry } from './applicationMenu.ts';

/**
 * Replaces each submenu by its entries at any depth, so the checks need not know where an entry
 * sits.
 */
const flat = (entries: readonly MenuEntry[]): MenuEntry[] =>
  entries.flatMap((entry) => (typeof entry === 'object' && 'items' in entry ? flat(entry.items) : [entry]));

it.each([
  ['darwin', 'Command+,'],
  ['win32', 'Ctrl+,'],
  ['linux', 'Ctrl+,'],
] as const)('opens the settings on %s with %s, and inspects pages only in development', (platform, keys) => {
  const shipped = flat(controlPanelMenu({ platform, packaged: true }));
  expect(shipped).toContainEqual({ action: 'open-settings', label: 'menu.settings', accelerator: keys });
  const inspecting = ['reload', 'force-reload', 'toggle-developer-tools'];
  // Entries that are objects turn into '[object Object]' and match nothing; this finds the actions
  // listed as plain strings.
  expect(shipped.filter((entry) => inspecting.includes(String(entry)))).toEqual([]);
  expect(flat(controlPanelMenu({ platform, packaged: false }))).toEqual(expect.arrayContaining(inspecting));
});
