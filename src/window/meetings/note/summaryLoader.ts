import { useEffect, useState } from 'react';

type SummaryLoaderPhase = 'waiting' | 'visible' | 'leaving' | 'done';

/** Epoch milliseconds: when the run began, and when the phase did. */
interface SummaryLoaderClock {
  phase: SummaryLoaderPhase;
  since: number;
  at: number;
}

/** A quick answer shows no loader at all, and one that has shown does not just flash. */
const SHOWN_AFTER_MS = 300;
const SHOWN_AT_LEAST_MS = 500;
const LEAVING_MS = 180;

/** The phase that comes next, and when. Null where only text, or nothing, can move it on. */
export function stepSummaryLoaderClock(
  { phase, since, at }: SummaryLoaderClock,
  hasText: boolean,
): { phase: SummaryLoaderPhase; dueAt: number } | null {
  if (phase === 'waiting')
    return hasText ? { phase: 'done', dueAt: at } : { phase: 'visible', dueAt: since + SHOWN_AFTER_MS };
  if (phase === 'visible') return hasText ? { phase: 'leaving', dueAt: at + SHOWN_AT_LEAST_MS } : null;
  return phase === 'leaving' ? { phase: 'done', dueAt: at + LEAVING_MS } : null;
}

export function useSummaryLoaderPhase(startedAt: number | null, hasText: boolean): SummaryLoaderPhase {
  const [clock, setClock] = useState(
    (): SummaryLoaderClock => ({
      phase: hasText ? 'done' : 'waiting',
      since: startedAt ?? Date.now(),
      at: Date.now(),
    }),
  );
  useEffect(() => {
    const next = stepSummaryLoaderClock(clock, hasText);
    if (!next) return;
    const timer = setTimeout(
      () => setClock({ ...clock, phase: next.phase, at: Date.now() }),
      next.dueAt - Date.now(),
    );
    return () => clearTimeout(timer);
  }, [clock, hasText]);
  return clock.phase;
}
