import type { ShellWindow } from '../../shell/index.ts';

/** Settles with the load that is under way in a new window. */
export function pageLoaded(window: ShellWindow): Promise<void> {
  return new Promise((resolve, reject) => {
    window.once('loaded', resolve);
    window.once('load-failed', (_code, text, url) => reject(new Error(`${text}: ${url}`)));
    window.once('closed', () => reject(new Error('The window was closed before its page had loaded')));
  });
}
