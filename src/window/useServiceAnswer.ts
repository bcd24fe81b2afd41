import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../shared/messageOf.ts';
import { logger } from './logger.ts';

/**
 * What the service answers to one request, asked when the view appears and again on `reload`. Null until it has
 * answered; after a failure, which the log tells of, the last answer stays. `ask` must not change between renders.
 */
export function useServiceAnswer<Answer>(
  ask: () => Promise<Answer>,
  failure = 'The service did not answer a settings page',
) {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [isSettled, setSettled] = useState(false);

  const reload = useCallback(async () => {
    try {
      setAnswer(await ask());
    } catch (error) {
      void logger.warn(failure, { error: messageOf(error) }, 'settings');
    }
    setSettled(true);
  }, [ask, failure]);

  useEffect(() => void reload(), [reload]);
  return { answer, setAnswer, isSettled, reload };
}
