import { SessionBus } from '../freedesktop/sessionBus.ts';
import { newWindowPlace } from '../x11/newWindowPlace.ts';
import type { DesktopWay } from './desktopWay.ts';
import { x11 } from './x11.ts';

/** KWin would keep a managed window on one workspace. Desktops that nobody has tried are taken for the same. */
export const untried: DesktopWay = {
  floating: { kind: 'normal', isManaged: false, renewalMs: 0 },
  browserHearsDesktop: true,
  findsNextWindow: true,
};

/** Only here: a desktop that tiles its windows would make room for the one that finds the place, and may focus it. */
export const plasma: DesktopWay = { ...untried, findUser: newWindowPlace };

/** A game stops KWin's effects, and only two seconds later KWin lets X11 programs know. */
async function followEffects(tell: (areOn: boolean) => void): Promise<() => void> {
  const bus = await SessionBus.connect();
  const hear = ({ body }: { body: unknown[] }) => tell(body[0] === true);
  await bus?.listen('org.kde.kwin.Compositing', 'compositingToggled', hear).catch(() => undefined);
  return () => bus?.stop();
}

export const plasmaOnX11: DesktopWay = { ...x11, followEffects };
