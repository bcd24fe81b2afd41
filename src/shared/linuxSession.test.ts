/*
 * Feeds plain environment objects to `getLinuxSessionInfo`, so no result depends on the machine
 * that runs the tests. The table checks the desktop alone, the last test whole results.
 */
import { expect, it } from 'vitest';
import { getLinuxSessionInfo } from './linuxSession.ts';

/**
 * In capitals, so the Sway, Hyprland and river rows pass only while the session type is compared
 * without regard to case.
 */
const wayland = { XDG_SESSION_TYPE: 'WAYLAND' };

// A desktop's name outranks a leftover `SWAYSOCK`; the socket alone decides only where no name is
// set.
it.each([
  ['GNOME on X11', { XDG_SESSION_TYPE: 'x11', XDG_CURRENT_DESKTOP: 'GNOME' }, 'gnome'],
  ['Ubuntu', { ...wayland, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, 'gnome'],
  ['GNOME after Sway', { ...wayland, DESKTOP_SESSION: 'gnome', SWAYSOCK: '/run/sway' }, 'gnome'],
  ['Xubuntu', { XDG_CURRENT_DESKTOP: 'XFCE', DESKTOP_SESSION: 'xubuntu' }, 'other'],
  ['Plasma', { ...wayland, XDG_CURRENT_DESKTOP: 'KDE' }, 'kde'],
  ['Sway', { ...wayland, XDG_CURRENT_DESKTOP: 'sway', SWAYSOCK: '/run/sway' }, 'sway'],
  ['a Sway without a name', { ...wayland, SWAYSOCK: '/run/sway' }, 'sway'],
  ['Hyprland', { ...wayland, HYPRLAND_INSTANCE_SIGNATURE: 'a' }, 'hyprland'],
  ['river', { ...wayland, XDG_CURRENT_DESKTOP: 'river' }, 'wlroots'],
  ['an unknown one', { ...wayland, XDG_CURRENT_DESKTOP: 'New' }, 'other'],
])('recognises %s', (_, environment, desktop) => {
  expect(getLinuxSessionInfo(environment).desktop).toBe(desktop);
});

it('tells what else a session says of itself', () => {
  const plasma = { WAYLAND_DISPLAY: 'wayland-0', DISPLAY: ':0', KDE_SESSION_VERSION: '6' };
  // `WAYLAND_DISPLAY` is enough for Wayland without a session type. `DISPLAY` alone means plain
  // X11, so it does not count as Xwayland.
  expect([
    getLinuxSessionInfo({ ...plasma, XDG_CURRENT_DESKTOP: 'KDE' }),
    getLinuxSessionInfo({ DISPLAY: ':0' }),
  ]).toEqual([
    { isWayland: true, desktop: 'kde', kdeVersion: 6, xwaylandAvailable: true },
    { isWayland: false, desktop: 'other', kdeVersion: 0, xwaylandAvailable: false },
  ]);
});
