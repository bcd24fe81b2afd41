import { useMemo, useState } from 'react';
import { groupBy } from '../../../shared/groupBy.ts';
import { findMatches } from '../../../shared/meetings/transcript/findMatches.ts';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import type { HighlightMatch } from '../../../shared/meetings/view/index.ts';

export interface TranscriptSearch {
  query: string;
  byTurn: ReadonlyMap<string, HighlightMatch[]>;
  activeMatch: number;
  currentTurnId: string;
}

export type NoteFind = ReturnType<typeof useNoteFind>;

const CLOSED = { isOpen: false, query: '', index: 0, takesFocus: false };

/** What is looked for on the page of a note, whichever of its texts is shown. */
export function useNoteFind() {
  const [find, setFind] = useState(CLOSED);
  return {
    ...find,
    open: () => setFind((before) => ({ ...before, isOpen: true, takesFocus: true })),
    /** For words that were typed elsewhere. The focus stays where it is. */
    show: (query: string, index: number) => setFind({ isOpen: true, query, index, takesFocus: false }),
    close: () => setFind(CLOSED),
    setQuery: (query: string) => setFind((before) => ({ ...before, query, index: 0 })),
    step(by: 1 | -1, total: number): void {
      if (total > 0) setFind({ ...find, index: (Math.min(find.index, total - 1) + by + total) % total });
    },
  };
}

/** What is found in the turns. Nothing while no match is there. */
export function useTranscriptSearch(
  turns: readonly TranscriptTurn[],
  { query, index }: Pick<NoteFind, 'query' | 'index'>,
): { total: number; search: TranscriptSearch | undefined } {
  const matches = useMemo(
    () => findMatches(turns, query).map((match, global) => ({ ...match, global })),
    [turns, query],
  );
  const byTurn = useMemo(() => groupBy(matches, ({ turnId }) => turnId), [matches]);
  const activeMatch = Math.min(index, matches.length - 1);
  const currentTurnId = matches[activeMatch]?.turnId;
  return {
    total: matches.length,
    search: currentTurnId ? { query, byTurn, activeMatch, currentTurnId } : undefined,
  };
}
