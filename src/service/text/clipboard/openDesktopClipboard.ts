import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { type TextDesktop, textDesktopOf } from '../linuxDesktop.ts';
import type { DesktopClipboard } from './desktopClipboard.ts';
import { GnomeClipboard } from './gnomeClipboard.ts';
import { type ClipboardNeeds, ShellClipboard } from './shellClipboard.ts';
import { WaylandClipboard } from './waylandClipboard.ts';
import { WaylandReadingClipboard } from './waylandReadingClipboard.ts';

const CLIPBOARDS: Record<TextDesktop, new (needs: ClipboardNeeds) => DesktopClipboard> = {
  x11: ShellClipboard,
  // It keeps the clipboards of X11 and of native programs in step, so that the one is enough. `wl-copy` would take the
  // focus from the program in front
  gnome: GnomeClipboard,
  // It hands what an X11 program copies to native ones at once, and a second writer gets in the way of that. The other way
  // it hands on only while an X11 program is in front
  kde: WaylandReadingClipboard,
  // X11 programs may neither read nor write while none of them is in front
  hyprland: WaylandClipboard,
  sway: WaylandClipboard,
  wlroots: WaylandClipboard,
  other: WaylandClipboard,
};
/** The version of Plasma that does so. Those before kept X11 programs out. */
const KDE_HANDS_ON = 6;

export function openDesktopClipboard(session: LinuxSessionInfo, needs: ClipboardNeeds): DesktopClipboard {
  if (needs.platform !== 'linux') return new ShellClipboard(needs);
  const desktop = textDesktopOf(session);
  const isOldKde = desktop === 'kde' && session.kdeVersion < KDE_HANDS_ON;
  return new (isOldKde ? WaylandClipboard : CLIPBOARDS[desktop])(needs);
}
