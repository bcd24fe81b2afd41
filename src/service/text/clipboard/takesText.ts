import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ShellWindow } from '../../../shell/index.ts';

const ANSWER_MS = 500;
const HAS_TEXT_FIELD = `(() => {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement)
    return !field.readOnly && !/^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/.test(field.type);
  return field instanceof HTMLTextAreaElement ? !field.readOnly : field?.isContentEditable === true;
})()`;

/** All that anybody writes in these are titles, words, and names to find something by. */
const HAS_NAME_FIELD = "document.activeElement?.matches('input, [data-title]') === true";

/** Answers `otherwise` where none of our own windows has the focus, or its page doesn't tell in time. */
async function askInFront(
  ownWindows: readonly ShellWindow[],
  question: string,
  otherwise: boolean,
  limitMs = ANSWER_MS,
): Promise<boolean> {
  const front = ownWindows.find(({ destroyed, focused }) => !destroyed && focused);
  if (!front) return otherwise;
  const asking = front.evaluate<boolean>(question).catch(() => otherwise);
  return answerWithin(asking, limitMs, otherwise);
}

/** False while one of our own windows has the focus, but no text field in it. Its page reads the clipboard all the same. */
export const takesText = (ownWindows: readonly ShellWindow[], limitMs?: number): Promise<boolean> =>
  askInFront(ownWindows, HAS_TEXT_FIELD, true, limitMs);

/** Whether one of our own windows has the focus, in a field for a name. */
export const takesName = (ownWindows: readonly ShellWindow[]): Promise<boolean> =>
  askInFront(ownWindows, HAS_NAME_FIELD, false);

/** Whether one of our own windows has the focus, in a field for questions to the assistant. */
export const takesQuestion = (ownWindows: readonly ShellWindow[]): Promise<boolean> =>
  askInFront(ownWindows, "document.activeElement?.matches('[data-question]') === true", false);
