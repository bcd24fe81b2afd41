import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ShellWindow } from '../../../shell/index.ts';

const ANSWER_MS = 500;
const HAS_TEXT_FIELD = `(() => {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement)
    return !field.readOnly && !/^(?:button|checkbox|color|file|image|radio|range|reset|submit)$/.test(field.type);
  return field instanceof HTMLTextAreaElement ? !field.readOnly : field?.isContentEditable === true;
})()`;

/** Whether a text field of our own window has the focus. A page reads the clipboard at Ctrl+V without one too. */
export function takesText(window: ShellWindow): Promise<boolean> {
  return answerWithin(
    window.evaluate<boolean>(HAS_TEXT_FIELD).catch(() => true),
    ANSWER_MS,
    true,
  );
}
