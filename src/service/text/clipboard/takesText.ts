import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { ASK_MARKED, type MarkedWords, REWRITE_MARKED } from '../../../shared/windows/markedWords.ts';
import { WORDS_COMING } from '../../../shared/windows/wordsComing.ts';
import type { ShellWindow } from '../../../shell/index.ts';

const ANSWER_MS = 500;
/** Given up before, it would write the text all the same. */
const BUSY_PAGE_MS = 5000;
const HAS_TEXT_FIELD = `(() => {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement)
    return !field.readOnly && !/^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/.test(field.type);
  return field instanceof HTMLTextAreaElement ? !field.readOnly : field?.isContentEditable === true;
})()`;

/** All that anybody writes in these are titles, words, and names to find something by. */
const HAS_NAME_FIELD = "document.activeElement?.matches('input, [data-title]') === true";

const LETTERS_BESIDE_CARET = `(() => {
  const field = document.activeElement;
  if (typeof field?.selectionStart === 'number')
    return [field.value.slice(0, field.selectionStart).slice(-1), field.value.slice(field.selectionEnd).slice(0, 2)];
  const marked = field?.isContentEditable && getSelection();
  if (!marked?.rangeCount) return ['', ''];
  const { startContainer, startOffset, endContainer, endOffset } = marked.getRangeAt(0);
  const lineOf = (node) => {
    const line = document.createRange();
    line.selectNodeContents(node.parentElement.closest('p, h1, h2, h3, pre') ?? node);
    return line;
  };
  const [line, rest] = [lineOf(startContainer), lineOf(endContainer)];
  line.setEnd(startContainer, startOffset);
  rest.setStart(endContainer, endOffset);
  const textOf = (part) => {
    const copy = part.cloneContents();
    for (const end of copy.querySelectorAll('br')) end.replaceWith('\\n');
    return copy.textContent;
  };
  return [textOf(line).slice(-1), textOf(rest).slice(0, 2)];
})()`;

/** Answers `otherwise` where none of our own windows has the focus, or its page doesn't tell in time. */
async function askInFront<Answer>(
  ownWindows: readonly ShellWindow[],
  question: string,
  otherwise: Answer,
  limitMs = ANSWER_MS,
): Promise<Answer> {
  const front = ownWindows.find(({ destroyed, focused }) => !destroyed && focused);
  if (!front) return otherwise;
  const asking = front.evaluate<Answer>(question).catch(() => otherwise);
  return answerWithin(asking, limitMs, otherwise);
}

/** False while one of our own windows has the focus, but no text field in it. Its page reads the clipboard all the same. */
export const takesText = (ownWindows: readonly ShellWindow[], limitMs?: number): Promise<boolean> =>
  askInFront(ownWindows, HAS_TEXT_FIELD, true, limitMs);

/**
 * Who has clicked a note in the list sees its text, and speaks: where no field has the focus, the page in front gives it to
 * the text that is open, if one is. A field that has it learns that these words are the user's own.
 */
export function leadToOpenText(ownWindows: readonly ShellWindow[], words: string): Promise<boolean> {
  const event = `new CustomEvent('${WORDS_COMING}', { detail: ${JSON.stringify(words)} })`;
  return askInFront(
    ownWindows,
    `(async () => {
      const field = document.activeElement;
      // The one below a note only leads to that of its chat, which has the focus by then
      if (field?.matches('[data-question][readonly]')) await field.click();
      return (${HAS_TEXT_FIELD} ? document.activeElement : self).dispatchEvent(${event});
    })()`,
    true,
  );
}

/** Whether one of our own windows has the focus, in a field for a name. */
export const takesName = (ownWindows: readonly ShellWindow[]): Promise<boolean> =>
  askInFront(ownWindows, HAS_NAME_FIELD, false);

/** Whether one of our own windows has the focus, in a field for questions to the assistant. */
export const takesQuestion = (ownWindows: readonly ShellWindow[]): Promise<boolean> =>
  askInFront(ownWindows, "document.activeElement?.matches('[data-question]') === true", false);

/** The letter before the caret, or what is marked, and two behind it, in one of our own windows, if one has the focus. */
export const lettersBesideCaret = (
  ownWindows: readonly ShellWindow[],
): Promise<[before: string, behind: string]> => askInFront(ownWindows, LETTERS_BESIDE_CARET, ['', '']);

const MARKS_NOTHING = `(() => {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    return field.selectionStart !== null && field.selectionStart === field.selectionEnd;
  return getSelection()?.isCollapsed !== false;
})()`;

/** Whether one of our own windows has the focus, and surely nothing to copy. */
export const marksNothing = (ownWindows: readonly ShellWindow[]): Promise<boolean> =>
  askInFront(ownWindows, MARKS_NOTHING, false);

/** Null where the focus is in no note's text, or nothing is marked there that a note can tell in its own form. */
export const markedInNote = (ownWindows: readonly ShellWindow[]): Promise<MarkedWords | null> =>
  askInFront<MarkedWords | null>(
    ownWindows,
    `(() => {
      const event = new CustomEvent('${ASK_MARKED}', { detail: { marked: null } });
      document.activeElement?.dispatchEvent(event);
      return event.detail.marked;
    })()`,
    null,
  );

/** False where that is no longer marked. */
export function rewriteInNote(
  ownWindows: readonly ShellWindow[],
  marked: string,
  markdown: string,
): Promise<boolean> {
  const detail = JSON.stringify({ marked, markdown });
  const event = `new CustomEvent('${REWRITE_MARKED}', { cancelable: true, detail: ${detail} })`;
  return askInFront(
    ownWindows,
    `document.activeElement?.dispatchEvent(${event}) === false`,
    false,
    BUSY_PAGE_MS,
  );
}
