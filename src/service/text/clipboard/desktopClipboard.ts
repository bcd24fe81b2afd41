import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Clipboard, ClipboardContent, ShellWindow } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { ClipboardTools } from './clipboardTools.ts';

export interface DesktopClipboardNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  clipboard: Clipboard;
  programs: Pick<OutsidePrograms, 'run' | 'commandExists'>;
}

const MARKED_ANSWER_MS = 200;
/** Nobody waits for a paste while the application ends, and a clipboard cut short is lost. */
const HAND_OVER_MS = 2000;

/** Every clipboard that the desktop has: a Wayland session keeps one for each of its two display servers. */
export class DesktopClipboard {
  readonly #needs: DesktopClipboardNeeds;
  readonly #tools: ClipboardTools;
  /** What this process last put there, and serves while it lives. */
  #served: ClipboardContent | null = null;

  constructor(needs: DesktopClipboardNeeds) {
    this.#needs = needs;
    this.#tools = new ClipboardTools(needs.programs);
  }

  readText(): Promise<string> {
    return this.#needs.clipboard.readText();
  }

  async writeText(text: string, sendingWindow?: ShellWindow): Promise<void> {
    if (this.#isWayland) await this.#writeBesideShell(text, sendingWindow);
    await this.#serve({ text });
  }

  /** A Wayland session fetches for its programs, and tells nobody when they have pasted. */
  async untilFetched(limitMs: number): Promise<void> {
    if (!this.#isWayland) await this.#needs.clipboard.untilFetched(limitMs);
  }

  /** False when another program than this one is known to have copied what stands there now. */
  async wasCopiedBy(target: PasteTarget): Promise<boolean> {
    if (target.kind !== 'x11-window' || this.#isWayland) return true;
    return this.#needs.clipboard.wasTakenBy(Number(target.id));
  }

  /** A Wayland session may keep the clipboards of its two display servers apart. */
  async readClipboardTextAll(): Promise<string[]> {
    const texts = [this.readText().catch(() => null), this.#isWayland ? this.#tools.read('wayland') : null];
    return (await Promise.all(texts)).flatMap((text) => text || []);
  }

  async writeClipboardTextAll(text: string): Promise<void> {
    if (this.#isWayland) await this.#tools.write('wayland', text);
    await this.#serve({ text });
  }

  async save(): Promise<ClipboardContent> {
    const content = await this.#needs.clipboard.read();
    return Object.fromEntries(Object.entries(content).filter(([, value]) => value.length > 0));
  }

  async restore(content: ClipboardContent, sendingWindow?: ShellWindow): Promise<void> {
    const { text = '', ...others } = content;
    if (Object.keys(others).length > 0) await this.#serve(content);
    else await this.writeText(text, sendingWindow);
  }

  /** Linux only: the text last marked with the mouse. Null where there is none. */
  async readPrimarySelection(): Promise<string | null> {
    const found = this.#isWayland ? await this.#tools.read('primary') : null;
    if (found !== null) return found;
    const reading = this.#needs.clipboard.readText('primary').catch(() => null);
    return answerWithin(reading, MARKED_ANSWER_MS, null);
  }

  /** Linux only. What is marked somewhere may lose its mark. */
  async writePrimarySelection(text: string): Promise<void> {
    const { clipboard } = this.#needs;
    if (this.#isWayland && (await this.#tools.write('primary', text))) return;
    await (text ? clipboard.write({ text }, 'primary') : clipboard.clear('primary')).catch(() => undefined);
  }

  /** On Linux a clipboard ends with the program that serves it, so another one takes the user's text or picture over. */
  async handOver(): Promise<void> {
    if (this.#needs.platform !== 'linux' || !this.#served) return;
    const { text, image, imageType = 'image/png' } = await this.#needs.clipboard.read();
    const isOurs = text === this.#served.text && image?.length === this.#served.image?.length;
    if (!isOurs) return;
    if (text) await this.#tools.write('x11', text, HAND_OVER_MS);
    else if (image) await this.#tools.write('picture', image, HAND_OVER_MS, imageType);
  }

  get #isWayland(): boolean {
    return this.#needs.platform === 'linux' && this.#needs.session().isWayland;
  }

  async #serve(content: ClipboardContent): Promise<void> {
    await this.#needs.clipboard.write(content);
    this.#served = content;
  }

  async #writeBesideShell(text: string, sendingWindow: ShellWindow | undefined): Promise<void> {
    // What the keys reach on KDE looks at the clipboard of X11 programs, and the two are out of step
    if (this.#needs.session().isKde) {
      await this.#tools.write('x11', text);
    } else if (!(await this.#tools.write('wayland', text)) && sendingWindow && !sendingWindow.destroyed) {
      sendingWindow.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`).catch(() => undefined);
    }
  }
}
