import { expect, it } from 'vitest';
import { getLinuxSessionInfo } from './linuxSession.ts';

it('keeps the names that a session gives itself, and counts a leftover socket as wlroots', () => {
  expect(
    getLinuxSessionInfo({
      XDG_SESSION_TYPE: 'WAYLAND',
      DISPLAY: ':0',
      XDG_CURRENT_DESKTOP: 'GNOME',
      DESKTOP_SESSION: 'gnome',
      SWAYSOCK: '/s',
    }),
  ).toEqual({
    isWayland: true,
    desktopEnv: 'gnome:gnome',
    isGnome: true,
    isKde: false,
    kdeVersion: 0,
    isHyprland: false,
    isSway: false,
    isWlroots: true,
    xwaylandAvailable: true,
  });
});
