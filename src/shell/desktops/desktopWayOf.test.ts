import { expect, it } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { desktopWayOf } from './desktopWayOf.ts';
import { gnome, gnomeOnX11 } from './gnome.ts';
import { plasma, plasmaOnX11, untried } from './plasma.ts';
import { x11 } from './x11.ts';

const wayland = { XDG_SESSION_TYPE: 'wayland' };

it.each([
  ['Xfce', { XDG_CURRENT_DESKTOP: 'XFCE' }, x11],
  ['KDE on X11', { XDG_CURRENT_DESKTOP: 'KDE' }, plasmaOnX11],
  ['GNOME on X11', { XDG_CURRENT_DESKTOP: 'GNOME' }, gnomeOnX11],
  ['GNOME', { ...wayland, XDG_CURRENT_DESKTOP: 'GNOME' }, gnome],
  ['KDE', { ...wayland, XDG_CURRENT_DESKTOP: 'KDE' }, plasma],
  ['an unknown one on Wayland', { ...wayland, XDG_CURRENT_DESKTOP: 'New' }, untried],
])('finds the way of %s', (_name, environment, way) => {
  expect(desktopWayOf(getLinuxSessionInfo(environment))).toBe(way);
});
