/** What a frameless window is moved by. */
export const DRAG_ZONE = '[data-window-drag-zone]';

/** A press on one of these never moves the window, even within a zone. */
export const NO_WINDOW_DRAG = [
  'button',
  'a',
  'input',
  'select',
  'textarea',
  "[role='button']",
  "[role='tab']",
  "[role='menuitem']",
  "[role='combobox']",
  "[contenteditable='true']",
  '[data-no-window-drag]',
].join(',');
