import { delay } from '../../../shared/async/delay.ts';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { PasteKeys, PasteOptions, PasteResult } from '../paste/pasteRequest.ts';
import type { DesktopClipboard, SavedClipboard } from './desktopClipboard.ts';

export interface ClipboardManagerNeeds {
  clipboard: DesktopClipboard;
  keys: PasteKeys;
  logger: Logger;
}

/**
 * Lends the user's clipboard to texts on their way into other programs. Whoever expects to find his own text there
 * afterwards waits for his turn, so that no paste, restore or reading of a selection mixes with another.
 */
export class ClipboardManager {
  readonly #needs: ClipboardManagerNeeds;
  readonly #turns = new SerialQueue();

  constructor(needs: ClipboardManagerNeeds) {
    this.#needs = needs;
  }

  /** Answers as soon as the keys are pressed. The turn lasts until the old clipboard is back. */
  pasteText(text: string, options: PasteOptions = {}): Promise<PasteResult> {
    return new Promise((resolve, reject) => {
      this.#turns
        .run(async () => {
          const result = await this.pasteWithinTurn(text, options);
          resolve(result);
          await result.restoreComplete;
        })
        .catch(reject);
    });
  }

  runClipboardOperation<Result>(operation: () => Promise<Result>): Promise<Result> {
    return this.#turns.run(operation);
  }

  /**
   * For operations that hold the turn already; `pasteText` would wait for them for ever. They await `restoreComplete`
   * before they end. After a failure the text stays on the clipboard, for the user to paste by hand.
   */
  async pasteWithinTurn(text: string, options: PasteOptions = {}): Promise<PasteResult> {
    const { clipboard, keys } = this.#needs;
    const saving = options.restoreClipboard === false ? Promise.resolve(null) : this.#save();
    const lent = saving.then(() => clipboard.lend(text, options.sendingWindow));
    const pressed = await keys.press({ ...options, text, lent });
    const saved = await saving;
    return {
      pasted: pressed !== null,
      method: pressed?.method ?? null,
      restoreComplete:
        saved && pressed
          ? this.#restoreLater(saved, pressed.restoreAfterMs, text, options.sendingWindow)
          : Promise.resolve(),
    };
  }

  readClipboard(): Promise<string> {
    return this.#needs.clipboard.readText();
  }

  async writeClipboard(text: string, sendingWindow?: ShellWindow): Promise<{ success: true }> {
    await this.#needs.clipboard.writeText(text, sendingWindow);
    return { success: true };
  }

  /** Settles when every paste has given the clipboard back. */
  idle(): Promise<void> {
    return this.#turns.idle();
  }

  /** Another program may answer badly for what it holds there; the text goes its way all the same. */
  #save(): Promise<SavedClipboard | null> {
    const { clipboard, logger } = this.#needs;
    return clipboard.save().catch((error) => {
      logger.warn('The clipboard could not be read before a paste', { error: String(error) }, 'clipboard');
      return null;
    });
  }

  async #restoreLater(
    saved: SavedClipboard,
    milliseconds: number,
    lent: string,
    sendingWindow: ShellWindow | undefined,
  ): Promise<void> {
    const { clipboard, logger } = this.#needs;
    await delay(milliseconds);
    try {
      const current = await clipboard.readText().catch(() => null);
      if (current === lent) return await clipboard.restore(saved, sendingWindow);
      // The user has copied something since
      const lengths = { expectedLength: lent.length, currentLength: current?.length };
      logger.debug('Skipping clipboard restore because clipboard changed', lengths, 'clipboard');
    } catch (error) {
      logger.warn('The old clipboard could not be put back', { error: String(error) }, 'clipboard');
    }
  }
}
