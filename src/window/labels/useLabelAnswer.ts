import { useEffect, useState } from 'react';
import { messageOf } from '../../shared/messageOf.ts';
import { logger } from '../logger.ts';
import { useLabelsVersion } from './labelStore.ts';

/**
 * What the service answers, asked anew whenever `ask` or any label changes. Null before the first answer; after a
 * failure the last one stays, or `otherwise` stands in.
 */
export function useLabelAnswer<Answer>(ask: () => Promise<Answer>, otherwise: Answer | null = null) {
  const version = useLabelsVersion();
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is the reason to ask again
  useEffect(() => {
    let isWanted = true;
    ask().then(
      (answered) => isWanted && setAnswer(answered),
      (error) => {
        void logger.warn('The service did not answer a label view', { error: messageOf(error) }, 'labels');
        setHasFailed(true);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [ask, version]);
  return [answer ?? (hasFailed ? otherwise : null), setAnswer] as const;
}
