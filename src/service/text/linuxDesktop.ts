import type { LinuxSessionInfo } from '../../shared/linuxSession.ts';

/** The desktops that differ in how a text gets into the window in front. */
export type LinuxDesktop = 'x11' | 'gnome' | 'kde' | 'hyprland' | 'sway' | 'wlroots' | 'wayland';

export function desktopOf(session: LinuxSessionInfo): LinuxDesktop {
  if (!session.isWayland) return 'x11';
  if (session.isGnome) return 'gnome';
  if (session.isKde) return 'kde';
  if (session.isHyprland) return 'hyprland';
  if (session.isSway) return 'sway';
  return session.isWlroots ? 'wlroots' : 'wayland';
}
