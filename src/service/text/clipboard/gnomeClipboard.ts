import { ShellClipboard } from './shellClipboard.ts';

/**
 * It keeps the clipboards of X11 and of native programs in step, so that the one is enough. `wl-copy` would take the
 * focus from the program in front.
 */
export class GnomeClipboard extends ShellClipboard {
  override untilFetched(limitMs: number): Promise<boolean> {
    return this.shell.untilFetched(limitMs, 'gnome-shell');
  }
}
