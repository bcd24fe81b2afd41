import { readlinkSync } from 'node:fs';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { delay } from '../../../shared/async/delay.ts';
import { attempt } from '../../../shared/attempt.ts';
import { givenBackContent, isSameContent } from '../../../shared/clipboardForms.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Clipboard, ClipboardContent, ClipboardVisitor } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { type PasteTarget, processOf } from '../target/pasteTarget.ts';
import { Arrival } from './arrival.ts';
import { ClipboardHelper } from './clipboardHelper.ts';
import type { DesktopClipboard } from './desktopClipboard.ts';

export interface ClipboardNeeds {
  platform: Platform;
  clipboard: Clipboard;
  programs: Pick<OutsidePrograms, 'run' | 'follow' | 'commandExists' | 'helper'>;
}

const MARKED_ANSWER_MS = 200;
/** While the user still speaks, a busy machine has time. */
const QUESTION_MS = 4000;
/** How much longer a page may take that is at work. */
const BUSY_PAGE_MS = 5000;
/** A program that had the clipboard pastes its own content until it has dealt with the loss. */
export const LETTING_GO_MS = 100;
/** Unmarked it would be an empty line in a clipboard's history. */
const NOTHING = givenBackContent({ text: '' });

const programOf = (process: number | null | undefined): string | null =>
  attempt(() => readlinkSync(`/proc/${process}/exe`), null);

/** Where the shell reaches the one clipboard that there is. */
export class ShellClipboard implements DesktopClipboard {
  protected readonly shell: Clipboard;
  protected readonly helper: ClipboardHelper;
  protected readonly arrival = new Arrival();
  readonly #platform: Platform;
  /** What this process last put there, and serves while it lives. */
  #served: ClipboardContent | null = null;
  #savedAt: number | undefined;

  constructor({ platform, clipboard, programs }: ClipboardNeeds) {
    this.#platform = platform;
    this.shell = clipboard;
    this.helper = new ClipboardHelper(programs);
    clipboard.onFetched((visitor) => void this.arrival.tell(visitor));
  }

  readText(): Promise<string> {
    return this.shell.readText();
  }

  writeText(text: string): Promise<void> {
    return this.#serve({ text });
  }

  async lendText(text: string, before: ClipboardContent): Promise<void> {
    this.arrival.offer();
    const hadAnother = await this.shell.lend(text, before, this.#savedAt);
    this.#served = { text };
    if (hadAnother) await delay(LETTING_GO_MS);
  }

  isLent(): Promise<boolean> {
    return this.shell.isOurs();
  }

  expectPaste(target: PasteTarget | null): void {
    this.arrival.expect((visitor) => this.isFrom(target, visitor));
  }

  async untilArrived(limitMs: number, isInsert = false): Promise<boolean | null> {
    if (this.#platform !== 'linux') return true;
    if (!(await this.arrival.within(limitMs))) return false;
    // On Ctrl+V a browser looks at the text before it knows whether its page takes any
    return (await this.shell.untilRead(limitMs, BUSY_PAGE_MS)) || isInsert;
  }

  async save(): Promise<ClipboardContent> {
    this.#savedAt = await this.shell.moment();
    const { text, ...others } = await this.readAll();
    return { ...(text && { text }), ...others };
  }

  restore(content: ClipboardContent): Promise<void> {
    return this.#serve(Object.keys(content).length > 0 ? content : NOTHING);
  }

  isAbandoned(): Promise<boolean> {
    return this.shell.isAbandoned();
  }

  async wasCopiedBy(target: PasteTarget): Promise<boolean> {
    return target.kind !== 'x11-window' || this.shell.wasTakenBy(Number(target.id));
  }

  async untilAnswered(target: PasteTarget, limitMs: number): Promise<void> {
    if (target.kind === 'x11-window') await this.shell.untilAnswered(Number(target.id), limitMs);
  }

  async readMarkedIn(target: PasteTarget): Promise<string | null> {
    if (target.kind !== 'x11-window') return null;
    const reading = this.shell.readMarkedIn(Number(target.id)).catch(() => null);
    return answerWithin(reading, QUESTION_MS, null);
  }

  readPrimarySelection(): Promise<string | null> {
    const reading = this.shell.readText('primary').catch(() => null);
    return answerWithin(reading, MARKED_ANSWER_MS, null);
  }

  lendPrimarySelection(text: string): Promise<void> {
    return this.writePrimarySelection(text);
  }

  async writePrimarySelection(text: string): Promise<void> {
    const writing = text ? this.shell.write({ text }, 'primary') : this.shell.clear('primary');
    await writing.catch(() => undefined);
  }

  /** On Linux a clipboard ends with the program that serves it, so another one takes it over. */
  async handOver(): Promise<void> {
    if (this.#platform !== 'linux' || !this.#served) return;
    if (isSameContent(this.#served, await this.readAll()))
      await this.helper.keep(this.#served, { onX11: true });
  }

  /** Whether this visitor is the program in front, or comes for it. Null where that cannot be told. */
  protected async isFrom(target: PasteTarget | null, { process }: ClipboardVisitor): Promise<boolean | null> {
    const isX11 = target?.kind === 'x11-window';
    const front = isX11 ? await this.shell.processOf(Number(target.id)) : target && processOf(target);
    if (front && front === process) return true;
    // Programs for Windows have another process fetch for them, which runs the same file. So do two scripts
    const [theirs, its] = [programOf(front), programOf(process)];
    return theirs && its && theirs !== its ? false : null;
  }

  protected readAll(): Promise<ClipboardContent> {
    return this.shell.read();
  }

  async #serve(content: ClipboardContent): Promise<void> {
    this.arrival.offer();
    await this.shell.write(content);
    this.#served = content;
  }
}
