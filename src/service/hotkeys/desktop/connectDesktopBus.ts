import { SessionBus } from '../../../shell/index.ts';
import type { DesktopNeeds } from './desktopNeeds.ts';

/** The bus of the user's session; null where none answers. */
export function connectDesktopBus({ environment, logger }: DesktopNeeds): Promise<SessionBus | null> {
  return SessionBus.connect({
    address: environment.DBUS_SESSION_BUS_ADDRESS,
    log: (error) =>
      logger.warn("The connection to the desktop's bus failed", { error: String(error) }, 'hotkey'),
  });
}
