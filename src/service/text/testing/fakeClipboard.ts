import { delay } from '../../../shared/async/delay.ts';
import { LENT, lentContent } from '../../../shared/clipboardForms.ts';
import type { Clipboard, ClipboardContent, ClipboardVisitor, Selection } from '../../../shell/index.ts';

/** Keeps what was written last, as a desktop without other programs would. */
export class FakeClipboard implements Clipboard {
  held: Record<Selection, ClipboardContent> = { clipboard: {}, primary: {} };

  readonly #listeners: Array<(visitor: Promise<ClipboardVisitor | null>) => void> = [];

  /** As a program does that pastes, or that only looks. */
  fetch(visitor: Partial<ClipboardVisitor> = {}): string | undefined {
    const whole = { process: undefined, name: 'editor', isDesktop: false, ...visitor };
    for (const run of this.#listeners) run(Promise.resolve(whole));
    return this.held.clipboard.text;
  }

  formats = async () => [];
  readText = async (from: Selection = 'clipboard') => this.held[from].text ?? '';
  read = async (from: Selection = 'clipboard') => this.held[from];
  write = async (content: ClipboardContent, to: Selection = 'clipboard') => {
    this.held[to] = content;
  };
  moment = async () => 0;
  lend = async (text: string) => {
    this.held.clipboard = lentContent(text);
    return false;
  };
  clear = async (of: Selection = 'clipboard') => {
    this.held[of] = {};
  };
  isAbandoned = async () => Object.keys(this.held.clipboard).length === 0;
  isOurs = async () => LENT in (this.held.clipboard.forms ?? {});
  onFetched = (run: (visitor: Promise<ClipboardVisitor | null>) => void) => void this.#listeners.push(run);
  untilNoticed = async (): Promise<void> => undefined;
  untilRead = async () => true;
  processOf = async () => undefined;
  wasTakenBy = async () => true;
  untilAnswered = async (): Promise<void> => undefined;
  readMarkedIn = async () => this.held.primary.text ?? null;
}

/** For tests of what presses the keys: the text is on the clipboard already. */
export const lentText = {
  lent: Promise.resolve(),
  lendAgain: async () => undefined,
  lendPrimarySelection: async () => undefined,
  untilReady: (settleMs = 0) => delay(settleMs),
};
