import { useEffect, useMemo, useState } from 'react';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';

/**
 * The service's last word on one permission; null until it has answered. On macOS a grant is made in the system's
 * settings, so it is asked again whenever the user comes back.
 */
export function useCheckedAccess<Access>(ask: () => Promise<Access>) {
  const [access, setAccess] = useState<Access | null>(null);
  const [isChecking, setChecking] = useState(false);
  const isMacOS = bridge.getPlatform() === 'darwin';

  const check = useMemo(
    () =>
      singleFlight(async () => {
        setChecking(true);
        try {
          setAccess(await ask());
        } catch (error) {
          void logger.warn('A permission could not be checked', { error: messageOf(error) }, 'permissions');
        }
        setChecking(false);
      }),
    [ask],
  );

  useEffect(() => {
    void check();
    if (!isMacOS) return;
    window.addEventListener('focus', check);
    return () => window.removeEventListener('focus', check);
  }, [check, isMacOS]);

  /** Answers what holds afterwards; null when the request failed. */
  async function request(askUser: () => Promise<Access>): Promise<Access | null> {
    setChecking(true);
    try {
      const now = await askUser();
      setAccess(now);
      return now;
    } catch (error) {
      void logger.warn('A permission could not be requested', { error: messageOf(error) }, 'permissions');
      return null;
    } finally {
      setChecking(false);
    }
  }

  return { access, isChecking, isMacOS, check, request };
}
