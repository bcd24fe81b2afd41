import { WORDS_COMING } from '../../../shared/windows/wordsComing.ts';

/** What is dictated into a field is pasted there, too. */
let dictated = '';
addEventListener(
  WORDS_COMING,
  (event) => {
    if (event instanceof CustomEvent) dictated = String(event.detail);
  },
  true,
);

/** What somebody else may have written. Empty for what the user has just spoken. */
export function pastedText(data: DataTransfer): string {
  const text = data.getData('text/plain').trim();
  return dictated.includes(text) ? '' : text;
}
