import type { TranscriptTurn } from './transcriptTurns.ts';

/** Positions count UTF-16 code units of the turn's text. */
export interface TextMatch {
  turnId: string;
  index: number;
  length: number;
}

const CHARACTER_WITH_MARKS = /.\p{M}*/suy;

const foldCharacter = (character: string): string =>
  character < '\u0080'
    ? character.toLowerCase()
    : character.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/** The text without accents and capitals, and for each of its units where in the original it came from. */
function fold(text: string): { folded: string; origins: number[] } {
  let folded = '';
  let position = 0;
  const origins: number[] = [];
  for (const character of text) {
    folded += foldCharacter(character);
    while (origins.length < folded.length) origins.push(position);
    position += character.length;
  }
  return { folded, origins };
}

function endOfCharacter(text: string, position: number): number {
  CHARACTER_WITH_MARKS.lastIndex = position;
  return position + (CHARACTER_WITH_MARKS.exec(text)?.[0].length ?? 1);
}

export function findMatches(
  turns: readonly Pick<TranscriptTurn, 'id' | 'text'>[],
  query: string,
): TextMatch[] {
  const wanted = fold(query.trim()).folded;
  if (!wanted) return [];
  const matches: TextMatch[] = [];
  for (const { id, text } of turns) {
    const { folded, origins } = fold(text);
    for (let at = folded.indexOf(wanted); at >= 0; at = folded.indexOf(wanted, at + wanted.length)) {
      const index = origins[at] ?? 0;
      const end = endOfCharacter(text, origins[at + wanted.length - 1] ?? index);
      matches.push({ turnId: id, index, length: end - index });
    }
  }
  return matches;
}
