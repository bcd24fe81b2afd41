import { useEffect, useState } from 'react';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';

export const isTurnSelected = (
  { segmentIds }: TranscriptTurn,
  selected: ReadonlySet<string> | null,
): boolean => selected !== null && segmentIds.every((id) => selected.has(id));

/** It ends as soon as the lines may change under it. */
export function useTurnSelection(isPossible: boolean) {
  const [segmentIds, setSegmentIds] = useState<ReadonlySet<string> | null>(null);
  const isOn = segmentIds !== null;
  if (isOn && !isPossible) setSegmentIds(null);

  useEffect(() => {
    if (!isOn) return;
    // An Escape that has closed a list closes nothing else
    const endByKey = ({ key, defaultPrevented }: KeyboardEvent) => {
      if (key === 'Escape' && !defaultPrevented) setSegmentIds(null);
    };
    addEventListener('keydown', endByKey);
    return () => removeEventListener('keydown', endByKey);
  }, [isOn]);

  return {
    /** Null while the user is not selecting. */
    segmentIds,
    begin: () => setSegmentIds(segmentIds ?? new Set()),
    end: () => setSegmentIds(null),
    toggle(turn: TranscriptTurn): void {
      const others = [...(segmentIds ?? [])].filter((id) => !turn.segmentIds.includes(id));
      setSegmentIds(new Set(isTurnSelected(turn, segmentIds) ? others : [...others, ...turn.segmentIds]));
    },
  };
}
