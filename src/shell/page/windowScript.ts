import { silenceBrowserKeys } from './browserKeys.ts';
import { openPort } from './port.ts';
import { askBeforeClosing, reportContextMenus } from './windowEvents.ts';

/** The world of its own in which the script runs. */
export const SCRIPT_WORLD = 'orvane';
/** The browser's function that takes a text to the service: one letter for its kind, then the text itself. */
export const BINDING = 'orvaneToService';
export const MESSAGE = 'm';
export const CONTEXT_MENU = 'c';
/** The script's function that takes a text from the service. */
export const RECEIVER = 'orvaneToPage';

/** Runs in each new document of a window before the document's own scripts. Frames inside a page get nothing. */
export const windowScript = `(() => {
  if (globalThis !== top) return;
  const __name = (value) => value; // development builds name functions with it
  globalThis.${RECEIVER} = (${openPort})(globalThis, (text) => ${BINDING}('${MESSAGE}' + text));
  (${reportContextMenus})(globalThis, (request) => ${BINDING}('${CONTEXT_MENU}' + JSON.stringify(request)));
  (${silenceBrowserKeys})(globalThis);
  (${askBeforeClosing})(globalThis);
})()`;
