import type { Environment } from './brand.ts';

/** `wlroots`: one of the small compositors built on that library that has no way of its own here. */
export type LinuxDesktop = 'gnome' | 'kde' | 'hyprland' | 'sway' | 'wlroots' | 'other';

/** The Linux desktop session, as its environment tells. */
export interface LinuxSessionInfo {
  isWayland: boolean;
  desktop: LinuxDesktop;
  /** Of Plasma; zero elsewhere. */
  kdeVersion: number;
  /** X11 programs run in a Wayland session too. */
  xwaylandAvailable: boolean;
}

const WLROOTS_DESKTOPS = ['wayfire', 'river', 'dwl', 'labwc', 'cage'];

export function getLinuxSessionInfo(environment: Environment): LinuxSessionInfo {
  const isWayland =
    environment.XDG_SESSION_TYPE?.toLowerCase() === 'wayland' || Boolean(environment.WAYLAND_DISPLAY);
  const desktop = findDesktop(environment, isWayland);
  return {
    isWayland,
    desktop,
    kdeVersion: desktop === 'kde' ? Number(environment.KDE_SESSION_VERSION) || 0 : 0,
    xwaylandAvailable: isWayland && Boolean(environment.DISPLAY),
  };
}

const IS_WLROOTS: Record<LinuxDesktop, boolean> = {
  gnome: false,
  kde: false,
  hyprland: true,
  sway: true,
  wlroots: true,
  other: false,
};

/** They tile their windows and let programs press keys through `wtype`. */
export const isWlroots = ({ desktop }: Pick<LinuxSessionInfo, 'desktop'>): boolean => IS_WLROOTS[desktop];

function findDesktop(environment: Environment, isWayland: boolean): LinuxDesktop {
  const { XDG_CURRENT_DESKTOP, XDG_SESSION_DESKTOP, DESKTOP_SESSION } = environment;
  const names = (XDG_CURRENT_DESKTOP || [XDG_SESSION_DESKTOP, DESKTOP_SESSION].filter(Boolean).join(':'))
    .toLowerCase()
    .split(':');
  const isNamed = (...desktops: string[]) =>
    names.some((name) => desktops.some((desktop) => name.includes(desktop)));
  if (isNamed('gnome', 'unity') || names.includes('ubuntu')) return 'gnome';
  if (isNamed('kde', 'plasma')) return 'kde';
  if (!isWayland) return 'other';
  if (isNamed('hyprland') || environment.HYPRLAND_INSTANCE_SIGNATURE) return 'hyprland';
  // An earlier compositor can leave its socket behind, so a desktop's name counts for more
  const hasSwaySocket = Boolean(environment.SWAYSOCK);
  if (isNamed('sway') || (hasSwaySocket && names[0] === '')) return 'sway';
  return hasSwaySocket || isNamed(...WLROOTS_DESKTOPS) ? 'wlroots' : 'other';
}
