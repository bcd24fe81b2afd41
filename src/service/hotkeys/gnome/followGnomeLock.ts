import { readProperty, SessionBus } from '../../../shell/index.ts';
import { connectDesktopBus } from '../desktop/connectDesktopBus.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';

const SESSION_MANAGER = 'org.freedesktop.login1';
const SESSION = `${SESSION_MANAGER}.Session`;
const PROPERTIES = 'org.freedesktop.DBus.Properties';
const SYSTEM_BUS = 'unix:path=/run/dbus/system_bus_socket';

/**
 * Tells of each lock and unlock. GNOME's screen saver is active on a screen that is only dark, too; the session manager
 * knows whether it is locked.
 */
export function followGnomeLock(needs: DesktopNeeds, tell: (isLocked: boolean) => void): () => void {
  const { environment, logger } = needs;
  const connecting = Promise.all([
    connectDesktopBus(needs),
    SessionBus.connect({ address: environment.DBUS_SYSTEM_BUS_ADDRESS || SYSTEM_BUS }),
  ]);
  const follow = async () => {
    const [desktop, system] = await connecting;
    let isDark = false;
    const look = async () => {
      const isLocked = isDark && (await readLock(system));
      tell(isDark && isLocked);
    };
    await desktop?.listen('org.gnome.ScreenSaver', 'ActiveChanged', ({ body }) => {
      isDark = body[0] === true;
      void look();
    });
    // The lock can come some time after the dark
    await system?.listen(PROPERTIES, 'PropertiesChanged', ({ body }) => {
      if (body[0] === SESSION) void look();
    });
  };
  follow().catch((error: unknown) => {
    logger.warn('Nobody tells when the screen is locked', { error: String(error) }, 'hotkey');
  });
  return () =>
    void connecting.then((buses) => {
      for (const bus of buses) bus?.stop();
    });
}

/** Without an answer a dark screen counts as locked. */
async function readLock(system: SessionBus | null): Promise<boolean> {
  try {
    const own = {
      destination: SESSION_MANAGER,
      path: '/org/freedesktop/login1/session/auto',
      interface: SESSION,
    };
    return system === null || (await readProperty(system, own, 'LockedHint')) !== false;
  } catch {
    return true;
  }
}
