import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { Dictionary } from '../../storage/dictionary/dictionary.ts';
import type { DictationSearch } from '../../storage/search/dictationSearch.ts';
import type { TextEditedEvent, TextEditMonitor } from '../target/textEditMonitor.ts';
import { extractCorrections, tokenize } from './extractCorrections.ts';

export interface LearnedCorrectionsNeeds {
  monitor: TextEditMonitor;
  dictionary: Pick<Dictionary, 'getDictionary' | 'applyDictionaryChanges'>;
  dictations: Pick<DictationSearch, 'searchTranscriptions'>;
  push: Push;
  /** It may have hidden after the dictation, and says what was learned. */
  showPill(): void;
  logger: Logger;
}

/** A pasted text needs this long to stand in its field. */
const PASTED_MS = 500;
const WATCH_MS = 30_000;
/** After the last key, when the user has finished a word. */
const AUTO_LEARN_DEBOUNCE_MS = 1500;

/** Who has been understood so often has changed what he says, not its spelling, unless he corrects it again. */
const KNOWN_AFTER = 3;
const MOST_LOOKED_AT = 50;

/** Puts words into the dictionary that the user corrects after a dictation. */
export class LearnedCorrections {
  readonly #needs: LearnedCorrectionsNeeds;
  /** The words that were understood at other times, each with the first dictation in which the user has corrected it. */
  readonly #correctedOnce = new Map<string, string>();
  #enabled = true;
  #watching: NodeJS.Timeout | undefined;
  #learning: NodeJS.Timeout | undefined;

  constructor(needs: LearnedCorrectionsNeeds) {
    this.#needs = needs;
    needs.monitor.on('text-edited', this.#follow);
  }

  /** Every window tells its setting at its start, which changes nothing most of the time. */
  setEnabled(setting: unknown): void {
    const enabled = Boolean(setting);
    if (enabled === this.#enabled) return;
    this.#enabled = enabled;
    if (!enabled) clearTimeout(this.#learning);
    this.#log('Setting changed', { enabled });
  }

  /** `targetPid` is the process that the text went to, where the system tells. */
  watchPastedText(text: string, targetPid: number | null): void {
    clearTimeout(this.#watching);
    if (!this.#enabled) return;
    const watch = () => this.#needs.monitor.startMonitoring(text, WATCH_MS, { targetPid });
    this.#watching = setTimeout(watch, PASTED_MS);
  }

  /** Also takes a word away that the user has added himself since. */
  undo(words: unknown): IpcResult {
    const isWord = (word: unknown): word is string => typeof word === 'string' && word.trim() !== '';
    const remove = Array.isArray(words) ? words.filter(isWord) : [];
    if (remove.length === 0) return { success: false };
    try {
      this.#change({ remove });
      return { success: true };
    } catch (error) {
      this.#log('Undo failed', { error: String(error) });
      return { success: false };
    }
  }

  stop(): void {
    this.#needs.monitor.off('text-edited', this.#follow);
    clearTimeout(this.#watching);
    clearTimeout(this.#learning);
  }

  readonly #follow = (edit: TextEditedEvent) => {
    clearTimeout(this.#learning);
    if (this.#enabled) this.#learning = setTimeout(() => this.#learn(edit), AUTO_LEARN_DEBOUNCE_MS);
  };

  #learn({ originalText, newFieldValue, firstFieldValue }: TextEditedEvent): void {
    const { dictionary, push, showPill } = this.#needs;
    try {
      const known = dictionary.getDictionary();
      const corrected = extractCorrections(originalText, newFieldValue, known, firstFieldValue);
      const words = corrected.filter(
        (word) => !this.#isUnderstood(word) || this.#isCorrectedAgain(word, originalText),
      );
      this.#log('Corrections found', { words: words.length });
      if (words.length === 0) return;
      this.#change({ add: words });
      showPill();
      push.broadcastToWindows('onCorrectionsLearned', words);
    } catch (error) {
      this.#log('Error processing corrections', { error: String(error) });
    }
  }

  /** Whether dictations have it as it was heard, though nobody has taught it. */
  #isUnderstood(word: string): boolean {
    const found = this.#needs.dictations.searchTranscriptions(word, MOST_LOOKED_AT);
    const heard = found.filter(({ raw_text, text }) => tokenize(raw_text ?? text).includes(word));
    return heard.length >= KNOWN_AFTER;
  }

  /** A name may be heard right now and then, and wrong for ever after. */
  #isCorrectedAgain(word: string, dictation: string): boolean {
    const first = this.#correctedOnce.get(word) ?? dictation;
    this.#correctedOnce.set(word, first);
    return first !== dictation;
  }

  #change(changes: { add?: string[]; remove?: string[] }): void {
    const { dictionary, push } = this.#needs;
    dictionary.applyDictionaryChanges(changes, 'learned');
    push.broadcastToWindows('onDictionaryUpdated', dictionary.getDictionary());
  }

  #log(message: string, details: object): void {
    this.#needs.logger.debug(`[AutoLearn] ${message}`, details, 'clipboard');
  }
}
