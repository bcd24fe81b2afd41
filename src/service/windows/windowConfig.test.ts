import { expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Platform } from '../../shared/platform.ts';
import { FakeWindow } from './testing/fakeShell.ts';
import { resolveOverlayWindowType, resolveStackingLevel, setupAlwaysOnTop } from './windowConfig.ts';

const wayland = { XDG_SESSION_TYPE: 'WAYLAND', DISPLAY: ':0' };

it.each([
  [
    'GNOME on X11',
    { XDG_SESSION_TYPE: 'x11', XDG_CURRENT_DESKTOP: 'GNOME' },
    'toolbar',
    'toolbar',
    'screen-saver',
  ],
  ['Ubuntu', { ...wayland, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, 'normal', 'toolbar', 'floating'],
  ['KDE', { ...wayland, XDG_CURRENT_DESKTOP: 'KDE' }, 'normal', 'normal', 'screen-saver'],
  ['Sway', { ...wayland, SWAYSOCK: '/run/sway' }, 'notification', 'notification', 'screen-saver'],
  ['Sway without X', { WAYLAND_DISPLAY: 'w', SWAYSOCK: '/run/sway' }, 'toolbar', 'toolbar', 'screen-saver'],
  [
    'GNOME after Sway',
    { ...wayland, DESKTOP_SESSION: 'gnome', SWAYSOCK: '/run/sway' },
    'normal',
    'toolbar',
    'floating',
  ],
])('dresses floating windows for %s', (_name, environment, pill, companion, level) => {
  const desktop = { platform: 'linux', session: getLinuxSessionInfo(environment) } as const;
  expect([
    resolveOverlayWindowType('main', desktop),
    resolveOverlayWindowType('notification', desktop),
    resolveStackingLevel(desktop),
  ]).toEqual([pill, companion, level]);
});

it('lets only macOS choose how far above others a window stands', () => {
  const session = getLinuxSessionInfo({});
  const level = (platform: Platform) => resolveStackingLevel({ platform, session }, 'screen-saver');
  expect([level('darwin'), level('win32')]).toEqual(['screen-saver', 'pop-up-menu']);
  expect(resolveOverlayWindowType('main', { platform: 'darwin', session })).toBe('panel');
});

it('keeps a window of a Mac above the others, on every workspace, without asking for that twice', () => {
  const desktop = { platform: 'darwin', session: getLinuxSessionInfo({}) } as const;
  const window = new FakeWindow(1, { path: '/' });
  const setAllWorkspaces = vi.spyOn(window, 'setAllWorkspaces');
  for (let time = 0; time < 2; time++) setupAlwaysOnTop(window, desktop, 'screen-saver');
  expect(window).toMatchObject({ level: 'screen-saver', onAllWorkspaces: true });
  expect([window.chrome.fullscreenable, setAllWorkspaces.mock.calls]).toEqual([false, [[true]]]);
});

it('keeps the names that a session gives itself, and counts a leftover socket as wlroots', () => {
  expect(
    getLinuxSessionInfo({
      ...wayland,
      XDG_CURRENT_DESKTOP: 'GNOME',
      DESKTOP_SESSION: 'gnome',
      SWAYSOCK: '/s',
    }),
  ).toEqual({
    isWayland: true,
    desktopEnv: 'gnome:gnome',
    isGnome: true,
    isKde: false,
    isHyprland: false,
    isSway: false,
    isWlroots: true,
    xwaylandAvailable: true,
  });
});
