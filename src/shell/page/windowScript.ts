import { latinKey } from '../../shared/hotkeys/latinKey.ts';
import { DRAG_ZONE, NO_WINDOW_DRAG } from '../../shared/windows/titleBar.ts';
import { silenceBrowserKeys } from './browserKeys.ts';
import { offerFrameGrips } from './frameGrips.ts';
import { takeMovingPictures } from './movingPictures.ts';
import { popUpMenu } from './popUpMenu.ts';
import { openPort } from './port.ts';
import { askBeforeClosing, refuseStrayFiles, reportContextMenus } from './windowEvents.ts';

/** The world of its own in which the script runs. */
export const SCRIPT_WORLD = 'orvane';
/** The browser's function that takes a text to the service: one letter for its kind, then the text itself. */
export const BINDING = 'orvaneToService';
export const KIND = {
  message: 'm',
  contextMenu: 'c',
  menuChoice: 'i',
  picture: 'p',
  accelerator: 'a',
  grip: 'g',
} as const;
/** The script's functions for the service: one takes a text for the page, the other shows a menu. */
export const RECEIVER = 'orvaneToPage';
export const MENU = 'orvanePopUpMenu';

/** Runs in each new document of a window before the document's own scripts. Frames inside a page get nothing. */
const inEachDocument = (script: string) => `(() => {
  if (globalThis !== top) return;
  const __name = (value) => value; // development builds name functions with it
  const page = globalThis;
  const send = (kind, text) => ${BINDING}(kind + text);
  ${script}
})()`;

export const windowScript = inEachDocument(`
  page.${RECEIVER} = (${openPort})(page, (text) => send('${KIND.message}', text));
  page.${MENU} = (items, at) => (${popUpMenu})(page, items, at, (index) => send('${KIND.menuChoice}', index));
  (${reportContextMenus})(page, (request) => send('${KIND.contextMenu}', JSON.stringify(request)));
  (${silenceBrowserKeys})(page, ${latinKey}, (accelerator) => send('${KIND.accelerator}', accelerator));
  (${refuseStrayFiles})(page);
  (${askBeforeClosing})(page);
`);

/** Only for windows with a layer that can show the pictures. */
export const pictureScript = inEachDocument(`
  (${takeMovingPictures})(page, (picture) => send('${KIND.picture}', JSON.stringify(picture)));
`);

/** Only for windows that the user moves and resizes by hand. */
export const frameScript = inEachDocument(`
  const title = ${JSON.stringify({ zone: DRAG_ZONE, except: NO_WINDOW_DRAG })};
  (${offerFrameGrips})(page, title, (...held) => send('${KIND.grip}', JSON.stringify(held)));
`);
