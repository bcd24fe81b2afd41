import { delay } from '../../../shared/async/delay.ts';
import { givenBackContent, isSameContent, lentContent } from '../../../shared/clipboardForms.ts';
import type { ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import { LETTING_GO_MS } from './shellClipboard.ts';
import { WaylandReadingClipboard } from './waylandReadingClipboard.ts';

/** Writes as a native program would, too. Where none can there is only what X11 programs see. */
export class WaylandClipboard extends WaylandReadingClipboard {
  #last: ClipboardContent = {};
  /** Only our own helper tells who fetches what is lent, and how long it stands there. */
  #stands: (() => boolean) | null = null;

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
    this.arrival.offer();
    const content = lentContent(text);
    this.#stands = await this.helper.lend(content, 'copied', this.onFetched);
    if (!this.#stands) await this.writeText(text, sendingWindow);
    this.#last = content;
    if (hadAnother) await delay(LETTING_GO_MS);
  }

  override async isLent(isBeforeKeys = false): Promise<boolean> {
    return this.#stands?.() ?? (isBeforeKeys || (await this.readText()) === this.#last.text);
  }

  override async untilArrived(limitMs: number, isInsert?: boolean): Promise<boolean | null> {
    return this.#stands && super.untilArrived(limitMs, isInsert);
  }

  /** A clipboard's history has that already. */
  override async restore(content: ClipboardContent, sendingWindow?: ShellWindow): Promise<void> {
    const { text = '', forms = {}, isSecret } = content;
    if (await this.#keep(isSecret ? content : givenBackContent(content))) return;
    // `wl-copy` marks nothing as a secret
    if (isSecret || !this.tools.installed) return super.restore(content);
    // `wl-copy` holds one form, so the one goes back that says most
    const image = Object.keys(forms).find((name) => name.startsWith('image/'));
    const name = [...FILES, ...(image && !text ? [image] : [])].find((one) => one in forms);
    if (name) await this.tools.copy(forms[name] as Uint8Array, name);
    else await this.writeText(text, sendingWindow);
  }

  /** Some desktops know marked texts only among X11 programs. */
  override async writePrimarySelection(text: string): Promise<void> {
    const markOnX11 = () => super.writePrimarySelection(text);
    await (this.tools.installed ? this.tools.mark(text).catch(markOnX11) : markOnX11());
  }

  /** What the helper or `wl-copy` serves stays by itself. */
  override async handOver(): Promise<void> {
    if (!this.tools.installed) await super.handOver();
  }

  async #keep(content: ClipboardContent): Promise<boolean> {
    this.arrival.offer();
    this.#stands = null;
    const isKept = await this.helper.keep(content);
    this.#last = isKept ? content : {};
    return isKept;
  }
}

/** As file managers offer them, by which they tell a cut from a copy. */
const FILES = ['x-special/gnome-copied-files', 'text/uri-list'];
