import type { ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import { WaylandReadingClipboard } from './waylandReadingClipboard.ts';

/** Writes as a native program would, too. Without `wl-copy` there is only what X11 programs see. */
export class WaylandClipboard extends WaylandReadingClipboard {
  override async writeText(text: string, sendingWindow?: ShellWindow): Promise<void> {
    if (this.tools.installed) return this.tools.copy(text, 'text/plain');
    if (sendingWindow && !sendingWindow.destroyed)
      sendingWindow.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`).catch(() => undefined);
    await super.writeText(text);
  }

  override lendText(text: string, _before: ClipboardContent, sendingWindow?: ShellWindow): Promise<void> {
    return this.writeText(text, sendingWindow);
  }

  /** The desktop fetches for its programs, and tells nobody when they have pasted. */
  override async untilFetched(): Promise<true> {
    return true;
  }

  /** `wl-copy` holds one form, so the one goes back that says most. */
  override async restore(content: ClipboardContent, sendingWindow?: ShellWindow): Promise<void> {
    const { text = '', files, image, imageType = 'image/png' } = content;
    if (!this.tools.installed) return super.restore(content);
    if (files) await this.tools.copy(files, 'text/uri-list');
    else if (image && !text) await this.tools.copy(image, imageType);
    else await this.writeText(text, sendingWindow);
  }

  override async writePrimarySelection(text: string): Promise<void> {
    if (this.tools.installed) await this.tools.mark(text);
    else await super.writePrimarySelection(text);
  }

  /** `wl-copy` stays by itself. */
  override async handOver(): Promise<void> {
    if (!this.tools.installed) await super.handOver();
  }
}
