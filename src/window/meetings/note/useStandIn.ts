import { useState } from 'react';

/**
 * Shows an edit while it is being saved. It stands in for one stored text only: whatever is stored next, by this edit
 * or by anybody else, wins.
 */
export function useStandIn<Value>(storedText: string | null | undefined, stored: Value) {
  const [standIn, setStandIn] = useState<{ madeOn: typeof storedText; value: Value } | null>(null);
  const holds = standIn !== null && standIn.madeOn === storedText;
  if (standIn && !holds) setStandIn(null);
  return {
    value: holds ? standIn.value : stored,
    show: (value: Value) => setStandIn({ madeOn: storedText, value }),
    drop: () => setStandIn(null),
  };
}
