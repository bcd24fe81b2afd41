import { expect, it } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { desktopWayOf } from './desktopWayOf.ts';
import { gnome, gnomeOnX11 } from './gnome.ts';
import { plasma } from './plasma.ts';
import { sway } from './sway.ts';
import { wlroots } from './wlroots.ts';
import { x11 } from './x11.ts';

const wayland = { XDG_SESSION_TYPE: 'WAYLAND', DISPLAY: ':0' };

it.each([
  ['Xfce', { XDG_CURRENT_DESKTOP: 'XFCE' }, x11],
  ['KDE on X11', { XDG_SESSION_TYPE: 'x11', XDG_CURRENT_DESKTOP: 'KDE' }, x11],
  ['GNOME on X11', { XDG_SESSION_TYPE: 'x11', XDG_CURRENT_DESKTOP: 'GNOME' }, gnomeOnX11],
  ['Ubuntu', { ...wayland, XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' }, gnome],
  ['GNOME after Sway', { ...wayland, DESKTOP_SESSION: 'gnome', SWAYSOCK: '/run/sway' }, gnome],
  ['KDE', { ...wayland, XDG_CURRENT_DESKTOP: 'KDE' }, plasma],
  ['Sway', { ...wayland, SWAYSOCK: '/run/sway' }, sway],
  ['Hyprland', { ...wayland, HYPRLAND_INSTANCE_SIGNATURE: 'a' }, wlroots],
  ['an unknown one on Wayland', { ...wayland, XDG_CURRENT_DESKTOP: 'New' }, plasma],
])('finds the way of %s', (_name, environment, way) => {
  expect(desktopWayOf(getLinuxSessionInfo(environment))).toBe(way);
});
