import { useCallback, useEffect, useState } from 'react';
import { logger } from '../logger.ts';
import { getTinfoilModels, isTinfoilListFresh, refreshTinfoilModels } from './tinfoilModels.ts';

/** The confidential provider's models for a picker. `enabled` while the user looks at them: only then it is asked. */
export function useTinfoilModels(enabled: boolean) {
  const [models, setModels] = useState(getTinfoilModels);
  const [loading, setLoading] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const refresh = useCallback(async () => {
    // An answer without a request comes too soon for a sign of loading to be read.
    if (!isTinfoilListFresh()) {
      setLoading(true);
      setError(null);
    }
    try {
      setModels(await refreshTinfoilModels());
    } catch (failure) {
      const { message } = failure as Error;
      void logger.error('Failed to load Tinfoil models', { error: message }, 'models');
      setError(message || 'Unable to load models');
    }
    setLoading(false);
  }, []);

  useEffect(() => {
    if (enabled) void refresh();
  }, [enabled, refresh]);

  return { models, loading, error, refresh };
}
