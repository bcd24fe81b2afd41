import { useEffect, useState } from 'react';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';

/**
 * False when this computer has no keychain, so that a key is gone at the next start. The question may make a locked
 * keychain ask for its password, so it is put only once `isAsked`.
 */
export function useKeysAreKept(isAsked: boolean): boolean {
  const [areKept, setKept] = useState(true);
  useEffect(() => {
    if (!isAsked) return;
    bridge.canKeepSecretKeys().then(
      (answer) => setKept(answer !== false),
      (error) => logger.warn('The keychain could not be asked', { error: messageOf(error) }, 'settings'),
    );
  }, [isAsked]);
  return areKept;
}
