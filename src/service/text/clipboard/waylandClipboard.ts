import { delay } from '../../../shared/async/delay.ts';
import { isSameContent, isSecret, SECRET } from '../../../shared/clipboardForms.ts';
import type { ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import { LETTING_GO_MS } from './shellClipboard.ts';
import { WaylandReadingClipboard } from './waylandReadingClipboard.ts';

/** Writes as a native program would, too. Where none can there is only what X11 programs see. */
export class WaylandClipboard extends WaylandReadingClipboard {
  #last: ClipboardContent = {};

  override async writeText(text: string, sendingWindow?: ShellWindow): Promise<void> {
    if (await this.#keep({ text })) return;
    if (this.tools.installed) return this.tools.copy(text, 'text/plain');
    if (sendingWindow && !sendingWindow.destroyed)
      sendingWindow.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`).catch(() => undefined);
    await super.writeText(text);
  }

  override async lendText(
    text: string,
    before: ClipboardContent,
    sendingWindow?: ShellWindow,
  ): Promise<void> {
    const hadAnother = Object.keys(before).length > 0 && !isSameContent(before, this.#last);
    if (!(await this.#keep({ text, forms: SECRET }))) await this.writeText(text, sendingWindow);
    if (hadAnother) await delay(LETTING_GO_MS);
  }

  /** `wl-copy` marks nothing. */
  override async wasCopiedSince(text: string): Promise<boolean> {
    return isSecret(this.#last) && super.wasCopiedSince(text);
  }

  /** The desktop fetches for its programs, and tells nobody when they have pasted. */
  override async untilFetched(): Promise<true> {
    return true;
  }

  /** A clipboard's history has that already. */
  override async restore(content: ClipboardContent, sendingWindow?: ShellWindow): Promise<void> {
    const { text = '', forms = {} } = content;
    if (await this.#keep({ ...content, forms: { ...forms, ...SECRET } })) return;
    if (!this.tools.installed) return super.restore(content);
    // `wl-copy` holds one form, so the one goes back that says most
    const image = Object.keys(forms).find((name) => name.startsWith('image/'));
    const name = [...FILES, ...(image && !text ? [image] : [])].find((one) => one in forms);
    if (name) await this.tools.copy(forms[name] as Uint8Array, name);
    else await this.writeText(text, sendingWindow);
  }

  override async writePrimarySelection(text: string): Promise<void> {
    if (this.tools.installed) await this.tools.mark(text);
    else await super.writePrimarySelection(text);
  }

  /** What the helper or `wl-copy` serves stays by itself. */
  override async handOver(): Promise<void> {
    if (!this.tools.installed) await super.handOver();
  }

  async #keep(content: ClipboardContent): Promise<boolean> {
    const isKept = await this.helper.keep(content);
    this.#last = isKept ? content : {};
    return isKept;
  }
}

/** As file managers offer them, by which they tell a cut from a copy. */
const FILES = ['x-special/gnome-copied-files', 'text/uri-list'];
