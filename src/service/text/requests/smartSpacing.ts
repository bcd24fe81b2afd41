import { endsUnspaced } from '../../../shared/unspaced.ts';

const ENDS_WORD = /[\p{L}\p{M}\p{N}.,;:!?…)\]”»]$/u;
const BEGINS_WORD = /^(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[\p{L}\p{N}]/u;
/** A note puts it beneath the line of that word. */
const BEGINS_LIST = /^\d+\.\s.*\n/;

const NEEDS_NO_SPACE = /^[ \t\u00a0\u202f.,;:!?…)\]”»،؛؟\u3000-\u303f\uff00-\uff65]/;

/** Ends a dictation with a space, so that the next one can follow it, and parts it from a word that it follows. */
export function applySmartSpacing(text: string, letterBefore = '', letterBehind = ''): string {
  const followsWord = BEGINS_WORD.test(text) && ENDS_WORD.test(letterBefore) && !endsUnspaced(letterBefore);
  const start = followsWord && !BEGINS_LIST.test(text) ? ' ' : '';
  const isApart = text === '' || /\s$/.test(text) || endsUnspaced(text) || NEEDS_NO_SPACE.test(letterBehind);
  return start + text + (isApart ? '' : ' ');
}
