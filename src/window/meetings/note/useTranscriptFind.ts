/*
 * Searches the turns for the typed query and steps through what is found. Each match carries its
 * place in the whole list, so that the groups by turn can still be compared with the one active
 * match. Query and index share one state, and a new query starts again at the first match.
 */
import { useMemo, useState } from 'react';
import { groupBy } from '../../../shared/groupBy.ts';
import { findMatches } from '../../../shared/meetings/transcript/findMatches.ts';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import type { HighlightMatch } from '../../../shared/meetings/view/index.ts';

export interface TranscriptSearch {
  byTurn: ReadonlyMap<string, HighlightMatch[]>;
  activeMatch: number;
  currentTurnId: string;
}

export type TranscriptFind = ReturnType<typeof useTranscriptFind>;

const CLOSED = { isOpen: false, query: '', index: 0 };

export function useTranscriptFind(turns: readonly TranscriptTurn[]) {
  const [{ isOpen, query, index }, setFind] = useState(CLOSED);
  const matches = useMemo(
    () => findMatches(turns, query).map((match, global) => ({ ...match, global })),
    [turns, query],
  );
  const byTurn = useMemo(() => groupBy(matches, ({ turnId }) => turnId), [matches]);
  const total = matches.length;
  // Changed turns may leave fewer matches than the kept index: index 4 with 3 matches becomes 2.
  // With none it is -1, which finds no turn, and `search` stays undefined.
  const activeMatch = Math.min(index, total - 1);
  const currentTurnId = matches[activeMatch]?.turnId;
  const search: TranscriptSearch | undefined = currentTurnId
    ? { byTurn, activeMatch, currentTurnId }
    : undefined;
  return {
    isOpen,
    query,
    total,
    /** Only while something is found. */
    search,
    open: () => setFind((find) => ({ ...find, isOpen: true })),
    close: () => setFind(CLOSED),
    setQuery: (typed: string) => setFind({ isOpen, query: typed, index: 0 }),
    step(by: 1 | -1): void {
      // Adding the total keeps a step back from the first match in range: (0 - 1 + 5) % 5 is 4.
      if (total > 0) setFind({ isOpen, query, index: (activeMatch + by + total) % total });
    },
  };
}
