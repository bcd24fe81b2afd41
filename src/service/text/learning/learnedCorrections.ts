import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { HowHeard } from '../../../shared/speech/howHeard.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { Dictionary } from '../../storage/dictionary/dictionary.ts';
import type { TextEditedEvent, TextEditMonitor } from '../target/textEditMonitor.ts';
import { COMMON_WORDS } from './commonWords.ts';
import { extractCorrections } from './extractCorrections.ts';

export interface LearnedCorrectionsNeeds {
  monitor: TextEditMonitor;
  dictionary: Pick<Dictionary, 'getDictionary' | 'applyDictionaryChanges'>;
  /** Those that the speech model on this computer need not be taught. Empty without one. */
  knownWords(): Promise<ReadonlySet<string>>;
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

/** Puts words into the dictionary that the user corrects after a dictation. */
export class LearnedCorrections {
  readonly #needs: LearnedCorrectionsNeeds;
  #heard: HowHeard | null = null;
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

  /** `targetPid` is the process that the text went to, where the system tells, and `heard` how its words were heard. */
  watchPastedText(text: string, targetPid: number | null, heard: HowHeard | null = null): void {
    clearTimeout(this.#watching);
    this.#heard = heard;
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
    const heard = this.#heard;
    if (this.#enabled) this.#learning = setTimeout(() => this.#learn(edit, heard), AUTO_LEARN_DEBOUNCE_MS);
  };

  async #learn(
    { originalText, newFieldValue, firstFieldValue }: TextEditedEvent,
    heard: HowHeard | null,
  ): Promise<void> {
    const { dictionary, knownWords, push, showPill } = this.#needs;
    try {
      const known = await knownWords();
      const listener = { heard, known: known.size > 0 ? known : COMMON_WORDS };
      const taught = dictionary.getDictionary();
      const words = extractCorrections(originalText, newFieldValue, taught, firstFieldValue, listener);
      this.#log('Corrections found', { words: words.length });
      if (words.length === 0) return;
      this.#change({ add: words });
      showPill();
      push.broadcastToWindows('onCorrectionsLearned', words);
    } catch (error) {
      this.#log('Error processing corrections', { error: String(error) });
    }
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
