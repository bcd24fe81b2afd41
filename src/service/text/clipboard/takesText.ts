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

const windowInFront = (windows: readonly ShellWindow[]) =>
  windows.find(({ destroyed, focused }) => !destroyed && focused);

/** False while one of our own windows has the focus, but no text field in it. Its page reads the clipboard all the same. */
export async function takesText(
  ownWindows: readonly ShellWindow[],
  limitMs: number = ANSWER_MS,
): Promise<boolean> {
  const front = windowInFront(ownWindows);
  if (!front) return true;
  const asking = front.evaluate<boolean>(HAS_TEXT_FIELD).catch(() => true);
  return answerWithin(asking, limitMs, true);
}

/** Whether one of our own windows has the focus, in a field for a name. */
export async function takesName(ownWindows: readonly ShellWindow[]): Promise<boolean> {
  const asking = windowInFront(ownWindows)?.evaluate<boolean>(HAS_NAME_FIELD);
  return asking
    ? answerWithin(
        asking.catch(() => false),
        ANSWER_MS,
        false,
      )
    : false;
}
