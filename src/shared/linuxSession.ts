import type { Environment } from './brand.ts';

/** The Linux desktop session. The desktop flags are false outside Wayland. */
export interface LinuxSessionInfo {
  isWayland: boolean;
  /** Every name that the desktop gives itself, lower-cased and joined by ":". */
  desktopEnv: string;
  isGnome: boolean;
  isKde: boolean;
  /** Of Plasma; zero elsewhere. */
  kdeVersion: number;
  isHyprland: boolean;
  isSway: boolean;
  isWlroots: boolean;
  xwaylandAvailable: boolean;
}

const WLROOTS_DESKTOPS = ['sway', 'hyprland', 'wayfire', 'river', 'dwl', 'labwc', 'cage'];

export function getLinuxSessionInfo(environment: Environment): LinuxSessionInfo {
  const isWayland =
    environment.XDG_SESSION_TYPE?.toLowerCase() === 'wayland' || Boolean(environment.WAYLAND_DISPLAY);
  const desktopEnv = [
    environment.XDG_CURRENT_DESKTOP,
    environment.XDG_SESSION_DESKTOP,
    environment.DESKTOP_SESSION,
  ]
    .filter(Boolean)
    .join(':')
    .toLowerCase();
  const isGnome = isWayland && desktopEnv.includes('gnome');
  const isKde = isWayland && desktopEnv.includes('kde');
  const isHyprland = isWayland && Boolean(environment.HYPRLAND_INSTANCE_SIGNATURE);
  const hasSwaySocket = Boolean(environment.SWAYSOCK);
  // An earlier compositor can leave its socket behind, so a desktop's name counts for more.
  const looksLikeSway = desktopEnv.includes('sway') || (desktopEnv === '' && hasSwaySocket);
  return {
    isWayland,
    desktopEnv,
    isGnome,
    isKde,
    kdeVersion: isKde ? Number(environment.KDE_SESSION_VERSION) || 0 : 0,
    isHyprland,
    isSway: isWayland && !isGnome && !isKde && !isHyprland && looksLikeSway,
    isWlroots:
      isWayland &&
      (isHyprland || hasSwaySocket || WLROOTS_DESKTOPS.some((desktop) => desktopEnv.includes(desktop))),
    xwaylandAvailable: isWayland && Boolean(environment.DISPLAY),
  };
}
