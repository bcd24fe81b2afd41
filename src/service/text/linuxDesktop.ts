import type { LinuxDesktop, LinuxSessionInfo } from '../../shared/linuxSession.ts';

/** What decides how a text gets into the window in front: on X11 that is the same everywhere. */
export type TextDesktop = 'x11' | LinuxDesktop;

export const textDesktopOf = ({ isWayland, desktop }: LinuxSessionInfo): TextDesktop =>
  isWayland ? desktop : 'x11';
