import { useCallback, useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';

/** Whether the local whisper server is there and works. */
export function useWhisper() {
  const [whisperInstalled, setInstalled] = useState(false);
  const [checkingWhisper, setChecking] = useState(false);

  const checkWhisperInstallation = useCallback(async () => {
    setChecking(true);
    try {
      const { installed, working } = await bridge.checkWhisperInstallation();
      setInstalled(installed && working);
    } catch (failure) {
      void logger.error('Error checking whisper.cpp installation', { error: String(failure) }, 'models');
      setInstalled(false);
    }
    setChecking(false);
  }, []);
  useEffect(() => void checkWhisperInstallation(), [checkWhisperInstallation]);

  return { whisperInstalled, checkingWhisper, checkWhisperInstallation };
}
