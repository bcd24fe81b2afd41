import { findText } from '../../search/findText.ts';
import type { TranscriptTurn } from './transcriptTurns.ts';

/** Positions count UTF-16 code units of the turn's text. */
export interface TextMatch {
  turnId: string;
  index: number;
  length: number;
}

export function findMatches(
  turns: readonly Pick<TranscriptTurn, 'id' | 'text'>[],
  query: string,
): TextMatch[] {
  const texts = turns.map(({ text }) => text);
  return findText(texts, query).map(({ text, index, length }) => ({
    turnId: turns[text]?.id ?? '',
    index,
    length,
  }));
}
