import type { DesktopWay } from './desktopWay.ts';

/**
 * These tile managed windows, or put them into the middle of the screen. Of others they ask whether these want the
 * keyboard: a notification says no.
 */
export const wlroots: DesktopWay = {
  floating: { kind: 'notification', isManaged: false, renewalMs: 0 },
  browserHearsDesktop: true,
  findsNextWindow: false,
  crashesOverTakenWindows: true,
  overlooksWindows: true,
};
