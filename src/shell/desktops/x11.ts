import type { DesktopWay } from './desktopWay.ts';

/** The window managers of X11 keep what they are asked for. */
export const x11: DesktopWay = {
  floating: { kind: 'toolbar', isManaged: true, renewalMs: 0 },
  browserHearsDesktop: true,
  findsNextWindow: false,
};
