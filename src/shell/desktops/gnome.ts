import { newWindowPlace } from '../x11/newWindowPlace.ts';
import type { DesktopWay } from './desktopWay.ts';
import { x11 } from './x11.ts';

/**
 * After a change of the desktop's colours the browser asks for a frame around each of its windows, and GNOME loses a
 * window whose frame comes and goes. So the browser must not hear of it.
 */
const browserHearsDesktop = false;

export const gnomeOnX11: DesktopWay = { ...x11, browserHearsDesktop };

/**
 * It goes on showing what stood beneath see-through pixels before a change of size, and a shadow around all of a window
 * that the browser has called opaque for a moment.
 */
export const gnome: DesktopWay = {
  floating: { kind: 'normal', isManaged: false, renewalMs: 80 },
  browserHearsDesktop,
  findsNextWindow: true,
  findUser: newWindowPlace,
};
