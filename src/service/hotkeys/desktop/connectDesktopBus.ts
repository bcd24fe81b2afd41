import { SessionBus } from '../../../shell/index.ts';
import type { DesktopNeeds } from './desktopNeeds.ts';

/** After a login a part of the desktop may still be starting, and without it the user's keys are lost until the next one. */
export const START_MS = 30_000;

/** The bus of the user's session; null where none answers. */
export function connectDesktopBus({ environment, logger }: DesktopNeeds): Promise<SessionBus | null> {
  return SessionBus.connect({
    address: environment.DBUS_SESSION_BUS_ADDRESS,
    log: (error) =>
      logger.warn("The connection to the desktop's bus failed", { error: String(error) }, 'hotkey'),
  });
}
