import type { ShellWindow } from '../../shell/index.ts';

/** Settles with the load that is under way in a new window. */
export function pageLoaded(window: ShellWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    window.once('loaded', resolve);
    window.once('load-failed', (_code, text, url) => reject(new Error(`${text}: ${url}`)));
    window.once('closed', () => reject(new Error('The window was closed before its page had loaded')));
  });
}

const SHOW_AT_LAST_MS = 10_000;

/** Shows a window that nobody else has shown: its page may never get that far. Answers how to call it off. */
export function showAtLast(window: ShellWindow, show: () => void): () => void {
  const atLast = setTimeout(show, SHOW_AT_LAST_MS);
  const callOff = () => clearTimeout(atLast);
  window.once('closed', callOff);
  return callOff;
}

/** Shows a window with its first picture, and at last also one whose page never paints. */
export function showWhenPainted(window: ShellWindow, show: () => void): void {
  const callOff = showAtLast(window, show);
  window.once('ready', () => {
    callOff();
    show();
  });
}

const RELOAD_AFTER_MS = 1000;

/** For a page whose process has died. It gets a moment, so that one that dies at once does not keep the machine busy. */
export function reloadSoon(window: ShellWindow): void {
  // `load-failed` tells of a failure
  const reload = setTimeout(() => {
    if (window.crashed) window.reload().catch(() => undefined);
  }, RELOAD_AFTER_MS);
  window.once('closed', () => clearTimeout(reload));
}
