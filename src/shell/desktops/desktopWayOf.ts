import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { DesktopWay } from './desktopWay.ts';
import { gnome, gnomeOnX11 } from './gnome.ts';
import { plasma } from './plasma.ts';
import { sway } from './sway.ts';
import { wlroots } from './wlroots.ts';
import { x11 } from './x11.ts';

export function desktopWayOf(session: LinuxSessionInfo): DesktopWay {
  const isGnome = /gnome|ubuntu|unity/.test(session.desktopEnv);
  if (!session.isWayland) return isGnome ? gnomeOnX11 : x11;
  if (isGnome) return gnome;
  if (session.isSway) return sway;
  return session.isWlroots && !session.isKde ? wlroots : plasma;
}
