import type { NoteItem, NoteText } from '../../../shared/bridge/noteRecords.ts';
import { UNSPACED_LETTER } from '../../../shared/unspaced.ts';

const TYPED = ['content', 'enhanced_content'] as const satisfies readonly NoteText[];
/** Languages without blanks count by the letter. */
const WORDS = new RegExp(`${UNSPACED_LETTER}|[\\p{L}\\p{N}]+`, 'gv');
/** Who mends a word or two leaves nothing to miss. */
const FEWEST_LOST = 5;

type Texts = Pick<NoteItem, (typeof TYPED)[number]>;

function isCleared(before: string, after: string): boolean {
  const left = new Map<string, number>();
  for (const word of after.match(WORDS) ?? []) left.set(word, (left.get(word) ?? 0) + 1);
  const words = before.match(WORDS) ?? [];
  let lost = 0;
  for (const word of words) {
    const count = left.get(word) ?? 0;
    if (count === 0) lost++;
    else left.set(word, count - 1);
  }
  return lost >= FEWEST_LOST && lost > words.length / 2;
}

/** Texts of which more than half is gone: a change that its author may not have meant. */
export const clearedTexts = (before: Texts, after: Texts): NoteText[] =>
  TYPED.filter((text) => isCleared(before[text] ?? '', after[text] ?? ''));
