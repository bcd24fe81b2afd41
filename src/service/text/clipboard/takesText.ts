import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ShellWindow } from '../../../shell/index.ts';

const ANSWER_MS = 500;
const HAS_TEXT_FIELD = `(() => {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement)
    return !field.readOnly && !/^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/.test(field.type);
  return field instanceof HTMLTextAreaElement ? !field.readOnly : field?.isContentEditable === true;
})()`;

/** False while one of our own windows has the focus, but no text field in it. Its page reads the clipboard all the same. */
export async function takesText(
  ownWindows: readonly ShellWindow[],
  limitMs: number = ANSWER_MS,
): Promise<boolean> {
  const front = ownWindows.find(({ destroyed, focused }) => !destroyed && focused);
  if (!front) return true;
  const asking = front.evaluate<boolean>(HAS_TEXT_FIELD).catch(() => true);
  return answerWithin(asking, limitMs, true);
}
