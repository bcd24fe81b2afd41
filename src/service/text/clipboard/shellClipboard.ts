import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Clipboard, ClipboardContent } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import type { DesktopClipboard } from './desktopClipboard.ts';
import { keepAfterEnd } from './keepAfterEnd.ts';

export interface ClipboardNeeds {
  platform: Platform;
  clipboard: Clipboard;
  programs: Pick<OutsidePrograms, 'run' | 'commandExists'>;
}

const MARKED_ANSWER_MS = 200;

/** Where the shell reaches the one clipboard that there is. */
export class ShellClipboard implements DesktopClipboard {
  protected readonly shell: Clipboard;
  readonly #needs: ClipboardNeeds;
  /** What this process last put there, and serves while it lives. */
  #served: ClipboardContent | null = null;
  #savedAt: number | undefined;

  constructor(needs: ClipboardNeeds) {
    this.#needs = needs;
    this.shell = needs.clipboard;
  }

  readText(): Promise<string> {
    return this.shell.readText();
  }

  writeText(text: string): Promise<void> {
    return this.#serve({ text });
  }

  async lendText(text: string, before: ClipboardContent): Promise<void> {
    await this.shell.lend(text, before, this.#savedAt);
    this.#served = { text };
  }

  untilFetched(limitMs: number): Promise<boolean> {
    return this.shell.untilFetched(limitMs);
  }

  async save(): Promise<ClipboardContent> {
    this.#savedAt = await this.shell.moment();
    const content = await this.readAll();
    return Object.fromEntries(Object.entries(content).filter(([, value]) => value.length > 0));
  }

  restore(content: ClipboardContent): Promise<void> {
    return this.#serve(Object.keys(content).length > 0 ? content : { text: '' });
  }

  async wasCopiedBy(target: PasteTarget): Promise<boolean> {
    return target.kind !== 'x11-window' || this.shell.wasTakenBy(Number(target.id));
  }

  readPrimarySelection(): Promise<string | null> {
    const reading = this.shell.readText('primary').catch(() => null);
    return answerWithin(reading, MARKED_ANSWER_MS, null);
  }

  async writePrimarySelection(text: string): Promise<void> {
    const writing = text ? this.shell.write({ text }, 'primary') : this.shell.clear('primary');
    await writing.catch(() => undefined);
  }

  /** On Linux a clipboard ends with the program that serves it, so another one takes the user's text or picture over. */
  async handOver(): Promise<void> {
    const { platform, programs } = this.#needs;
    if (platform !== 'linux' || !this.#served) return;
    const content = await this.readAll();
    const { text, image } = this.#served;
    const isOurs = content.text === text && content.image?.length === image?.length;
    if (isOurs) await keepAfterEnd(programs, content);
  }

  protected readAll(): Promise<ClipboardContent> {
    return this.shell.read();
  }

  async #serve(content: ClipboardContent): Promise<void> {
    await this.shell.write(content);
    this.#served = content;
  }
}
