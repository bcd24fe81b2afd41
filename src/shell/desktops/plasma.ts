import type { DesktopWay } from './desktopWay.ts';

/** KWin would keep a managed window on one workspace. Desktops that nobody has tried are taken for this one. */
export const plasma: DesktopWay = {
  floating: { kind: 'normal', isManaged: false, renewalMs: 0 },
  browserHearsDesktop: true,
  findsNextWindow: true,
};
