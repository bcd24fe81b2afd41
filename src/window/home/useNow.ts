import { useEffect, useState } from 'react';
import { bridge } from '../bridge/index.ts';
import { usePanelShown } from '../panel/usePanelShown.ts';

/** The time, renewed each period while the panel is in sight, and at once when it comes back. */
export function useNow(periodMs = 60_000): Date {
  const [now, setNow] = useState(() => new Date());
  const isShown = usePanelShown();
  useEffect(() => {
    if (!isShown) return;
    const timer = setInterval(() => setNow(new Date()), periodMs);
    return () => clearInterval(timer);
  }, [periodMs, isShown]);
  useEffect(() => bridge.onControlPanelVisibilityChanged(() => setNow(new Date())), []);
  return now;
}
