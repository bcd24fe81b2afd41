import { expect, test } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { openDesktopShortcuts } from './openDesktop.ts';

const shell = (shellReachesDesktop: boolean) => ({ shortcuts: null, shellReachesDesktop });

test.each([
  ['a plain desktop', { XDG_CURRENT_DESKTOP: 'XFCE' }, shell(true)],
  ['a GNOME whose bus does not answer', { XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, shell(true)],
  ['a KDE whose bus does not answer', { XDG_CURRENT_DESKTOP: 'KDE' }, shell(true)],
  [
    'a Hyprland without its tool',
    { XDG_SESSION_TYPE: 'wayland', HYPRLAND_INSTANCE_SIGNATURE: 'one', PATH: '/nowhere' },
    shell(false),
  ],
  ['a labwc', { XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'labwc:wlroots' }, shell(false)],
])('%s leaves the hotkeys to the shell', async (_, session, expected) => {
  const environment = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere', ...session };
  const needs = { platform: 'linux', environment, translate: String, logger: silentLogger } as const;
  expect(await openDesktopShortcuts(needs)).toEqual(expected);
});
