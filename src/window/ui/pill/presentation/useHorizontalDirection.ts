/*
 * Combines the direction reported over the bridge with the one derived from the start position,
 * and freezes the result in a ref while the pill is busy.
 */
import { useEffect, useRef, useState } from 'react';
import type { HorizontalDirection, PillStartPosition } from '../../../../shared/windows/pillPosition.ts';
import { bridge } from '../../../bridge/index.ts';
import { resolveVoiceHorizontalDirection } from './pillDock.ts';

/** The side towards which the pill unfolds. It stays while the pill is busy, so that nothing changes sides midway. */
export function useHorizontalDirection(position: PillStartPosition, isBusy: boolean): HorizontalDirection {
  const [reported, setReported] = useState<HorizontalDirection | null>(null);
  const settled = useRef<HorizontalDirection>(resolveVoiceHorizontalDirection(position));

  useEffect(() => {
    const take = (direction: HorizontalDirection) => {
      if (direction === 'left' || direction === 'right') setReported(direction);
    };
    // Subscribing comes before asking, so that a change in between is not missed.
    const unsubscribe = bridge.onMainWindowHorizontalDirectionChanged(take);
    bridge.getMainWindowHorizontalDirection().then(take, () => undefined);
    return unsubscribe;
  }, []);

  // Written during render, so an idle pill returns a new direction in that same render.
  if (!isBusy) settled.current = reported ?? resolveVoiceHorizontalDirection(position);
  return settled.current;
}
