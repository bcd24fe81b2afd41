/*
 * Holds the segment ids of the turns being selected. An empty set means that selecting has begun
 * with nothing chosen yet, which null does not.
 */
import { useState } from 'react';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { useWindowEscape } from '../../ui/kit/keys/useWindowKeys.ts';

export const isTurnSelected = (
  { segmentIds }: TranscriptTurn,
  selected: ReadonlySet<string> | null,
): boolean => selected !== null && segmentIds.every((id) => selected.has(id));

/** It ends as soon as the lines may change under it. */
export function useTurnSelection(isPossible: boolean) {
  const [segmentIds, setSegmentIds] = useState<ReadonlySet<string> | null>(null);
  // Set while rendering, so React renders again before an outdated selection reaches the screen.
  if (segmentIds && !isPossible) setSegmentIds(null);
  useWindowEscape(() => setSegmentIds(null));

  return {
    /** Null while the user is not selecting. */
    segmentIds,
    begin: () => setSegmentIds(segmentIds ?? new Set()),
    end: () => setSegmentIds(null),
    toggle(turn: TranscriptTurn): void {
      // A turn selected only in part becomes whole: with `a` chosen, toggling a turn of `a` and
      // `b` gives both, and toggling it again removes both.
      const others = [...(segmentIds ?? [])].filter((id) => !turn.segmentIds.includes(id));
      setSegmentIds(new Set(isTurnSelected(turn, segmentIds) ? others : [...others, ...turn.segmentIds]));
    },
  };
}
