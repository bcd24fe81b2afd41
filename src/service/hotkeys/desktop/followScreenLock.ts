import { connectDesktopBus } from './connectDesktopBus.ts';
import type { DesktopNeeds } from './desktopNeeds.ts';

/** As desktops call the part that locks the screen. The session manager's own word for it stays "no" on most of them. */
const LOCKERS = ['freedesktop', 'cinnamon', 'mate', 'xfce'] as const;

/** Tells of each lock and unlock. Answers how to stop. */
export function followScreenLock(needs: DesktopNeeds, tell: (isLocked: boolean) => void): () => void {
  const connecting = connectDesktopBus(needs);
  const following = connecting.then((bus) =>
    LOCKERS.map((desktop) =>
      bus?.listen(`org.${desktop}.ScreenSaver`, 'ActiveChanged', ({ body }) => tell(body[0] === true)),
    ),
  );
  following
    .then((listeners) => Promise.all(listeners))
    .catch((error: unknown) => {
      needs.logger.warn('Nobody tells when the screen is locked', { error: String(error) }, 'hotkey');
    });
  return () => void connecting.then((bus) => bus?.stop());
}
