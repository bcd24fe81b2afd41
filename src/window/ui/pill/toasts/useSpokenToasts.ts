import { useEffect } from 'react';
import { bridge } from '../../../bridge/index.ts';
import type { useToast } from '../../kit/toasts/index.ts';

/** Screen readers pass over the pill, so the service has them say what its notices show. */
export function useSpokenToasts(newest: ReturnType<typeof useToast>['newestToast']): void {
  const { id, title, description, secondaryDescription } = newest ?? {};
  const text = [title, description, secondaryDescription].filter(Boolean).join('. ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same text may come twice
  useEffect(() => {
    if (text) bridge.tellScreenReader(text).catch(() => undefined);
  }, [id, text]);
}
