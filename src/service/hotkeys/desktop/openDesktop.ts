import { getLinuxSessionInfo, isWlroots, type LinuxDesktop } from '../../../shared/linuxSession.ts';
import { type DesktopSession, type DesktopShortcuts, SHELL_ONLY } from '../desktopShortcuts.ts';
import type { DesktopNeeds } from './desktopNeeds.ts';

type LoadShortcuts = () => Promise<{ open(needs: DesktopNeeds): Promise<DesktopShortcuts | null> }>;

/** Each loads what the other desktops do without. Null: it binds none, and they go through the shell. */
const DESKTOPS: Record<LinuxDesktop, LoadShortcuts | null> = {
  gnome: async () => (await import('../gnome/gnomeShortcutManager.ts')).GnomeShortcutManager,
  hyprland: async () => (await import('../hyprland/hyprlandShortcutManager.ts')).HyprlandShortcutManager,
  sway: async () => (await import('../sway/swayShortcutManager.ts')).SwayShortcutManager,
  kde: async () => (await import('../kde/kdeShortcutManager.ts')).KDEShortcutManager,
  wlroots: null,
  other: null,
};

/** Looks for a desktop that binds hotkeys itself and makes it ready. Costs nothing where there is none. */
export async function openDesktopShortcuts(needs: DesktopNeeds): Promise<DesktopSession> {
  const { platform, environment, logger } = needs;
  if (platform !== 'linux') return SHELL_ONLY;
  const session = getLinuxSessionInfo(environment);
  // They hand the shell's keys only to X11 programs
  const shellReachesDesktop = !isWlroots(session);
  try {
    const shortcuts = await (await DESKTOPS[session.desktop]?.())?.open(needs);
    if (shortcuts) return { shortcuts, shellReachesDesktop };
  } catch (error) {
    logger.warn('The desktop does not bind hotkeys', { error: String(error) }, 'hotkey');
  }
  return { shortcuts: null, shellReachesDesktop };
}
