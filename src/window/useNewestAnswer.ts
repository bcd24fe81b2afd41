import { useEffect, useState } from 'react';

const TYPING_PAUSE_MS = 200;
const NOTHING: never[] = [];

/** The service is not asked at every letter. */
export const pauseFor = (query: string): number => (query.trim() ? TYPING_PAUSE_MS : 0);

/** The answer to the newest `ask`. Until it has come, and when it fails, the last one stays. */
export function useNewestAnswer<Row>(
  ask: () => Promise<Row[]>,
  pause = 0,
): { rows: Row[]; isPending: boolean } {
  const [answered, setAnswered] = useState<{ ask?: unknown; rows: Row[] }>({ rows: NOTHING });
  useEffect(() => {
    let isNewest = true;
    const timer = setTimeout(async () => {
      const rows = await ask().catch(() => null);
      if (isNewest) setAnswered((last) => ({ ask, rows: rows ?? last.rows }));
    }, pause);
    return () => {
      isNewest = false;
      clearTimeout(timer);
    };
  }, [ask, pause]);
  return { rows: answered.rows, isPending: answered.ask !== ask };
}
