import type { LinuxDesktop, LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { DesktopWay } from './desktopWay.ts';
import { gnome, gnomeOnX11 } from './gnome.ts';
import { plasma, plasmaOnX11, untried } from './plasma.ts';
import { sway } from './sway.ts';
import { wlroots } from './wlroots.ts';
import { x11 } from './x11.ts';

const ON_WAYLAND: Record<LinuxDesktop, DesktopWay> = {
  gnome,
  kde: plasma,
  hyprland: { ...wlroots, overlooksWindows: false },
  sway,
  wlroots,
  other: untried,
};

const ON_X11: Partial<Record<LinuxDesktop, DesktopWay>> = { gnome: gnomeOnX11, kde: plasmaOnX11 };

export function desktopWayOf({ isWayland, desktop }: LinuxSessionInfo): DesktopWay {
  if (isWayland) return ON_WAYLAND[desktop];
  return ON_X11[desktop] ?? x11;
}
