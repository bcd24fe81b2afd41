import type { latinKey } from '../../shared/hotkeys/latinKey.ts';
import type { PageKeyEvent, PageScope } from './pageScope.ts';

/**
 * Keeps the browser's own keys (new tab, print, find, developer tools …) from doing anything in an application window.
 * The page gets every key first and may use it; what edits text or opens a context menu stays. The others are reported,
 * as in "Ctrl+Shift+R".
 */
export function silenceBrowserKeys(
  page: PageScope,
  nameOf: typeof latinKey,
  report: (accelerator: string) => void,
): void {
  const browserKey = /^(F\d+|Browser.*|Launch.*)$/;
  const editing = /^([acvxyz]|Insert|Delete|Backspace|Enter|Home|End|Arrow.*)$/i;
  const editingWithShift = /^([vz]|Home|End|Arrow.*)$/i;
  const silence = (event: PageKeyEvent) => {
    const key = nameOf(event);
    const typesText = event.getModifierState('AltGraph');
    const commands = (event.ctrlKey || event.altKey || event.metaKey) && !typesText;
    const editsText =
      event.ctrlKey &&
      !event.altKey &&
      !event.metaKey &&
      (event.shiftKey ? editingWithShift : editing).test(key);
    const opensMenu = key === 'F10' && event.shiftKey && !commands;
    const isBrowsers = browserKey.test(key) || (commands && !editsText);
    if (event.defaultPrevented || opensMenu || !isBrowsers) return;
    event.preventDefault();
    const held = { Command: event.metaKey, Ctrl: event.ctrlKey, Alt: event.altKey, Shift: event.shiftKey };
    const modifiers = Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? name : []));
    report([...modifiers, key.toUpperCase()].join('+'));
  };
  // The last listener to be added is the last to hear. Before the page's own, it would make them believe that the key
  // had been used already.
  const listenLast = () => {
    page.removeEventListener('keydown', silence);
    page.addEventListener('keydown', silence);
  };
  page.addEventListener('keydown', listenLast, { capture: true });
  // The browser would zoom all windows at once
  page.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
}
