import { PRODUCT_NAME } from '../../../shared/brand.ts';
import type { ChineseScript, ChineseScriptPreference } from '../../text/index.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { Dictation } from './dictation.ts';

/** The text rules that a dictation applies around its speech engine. */
export interface TextRules {
  getDictionaryHintWords(settings: Pick<RecordingSettings, 'customDictionary' | 'snippets'>): string[];
  matchesDictionaryPrompt(text: string, prompt: string | null): boolean;
  mergeWhisperPrompt(dictionaryPrompt: string | null, target: ChineseScript | null): string | null;
  resolveChineseScriptTarget(
    language: string,
    preference: ChineseScriptPreference,
    text?: string,
  ): ChineseScript | null;
  applyChineseScript(text: string, target: ChineseScript | null): Promise<string>;
}

/** Cleans up, translates or answers a transcript; gives it back as it was heard when it can do none of these. */
export type ProcessTranscriptionCore = (
  transcript: string,
  source: string,
  dictation: Dictation,
) => Promise<string>;

interface DictationLanguageNeeds {
  dictation: Dictation;
  getSettings: () => RecordingSettings;
  rules: TextRules;
  processTranscriptionCore: ProcessTranscriptionCore;
}

/** Which language a dictation is spoken in, which one is delivered, and what the dictionary adds to both. */
export class DictationLanguage {
  readonly #needs: DictationLanguageNeeds;

  constructor(needs: DictationLanguageNeeds) {
    this.#needs = needs;
  }

  /** The language hint for every speech engine; "auto" leaves the detection to it. */
  getEffectiveSttLanguage(settings = this.#needs.getSettings()): string {
    return this.#needs.dictation.translationRequested
      ? settings.translationSourceLanguage || 'auto'
      : settings.preferredLanguage;
  }

  /** Only a finished translation moves the text into the target language. */
  getEffectiveOutputLanguage(settings = this.#needs.getSettings()): string {
    const { translationRequested, translationApplied } = this.#needs.dictation;
    return translationRequested && translationApplied
      ? settings.translationTargetLanguage || 'auto'
      : this.getEffectiveSttLanguage(settings);
  }

  /** For engines that take the dictionary word by word. */
  getKeyterms(settings = this.#needs.getSettings()): readonly string[] {
    return settings.customDictionary;
  }

  /** With the triggers of the snippets. */
  getTaughtWords(settings = this.#needs.getSettings()): string[] {
    const words = this.#needs.rules.getDictionaryHintWords(settings);
    // By itself, the assistant's name misleads a speech model more often than it helps.
    return words.every((word) => word === PRODUCT_NAME) ? [] : words;
  }

  getCustomDictionaryPrompt(settings = this.#needs.getSettings()): string | null {
    return this.getTaughtWords(settings).join(', ') || null;
  }

  /** A null `dictionaryPrompt` asks for the script bias alone. */
  getWhisperPrompt(
    settings = this.#needs.getSettings(),
    dictionaryPrompt = this.getCustomDictionaryPrompt(settings),
  ): string | null {
    const { rules } = this.#needs;
    const language = this.getEffectiveSttLanguage(settings);
    const target = rules.resolveChineseScriptTarget(language, settings.chineseScriptPreference);
    return rules.mergeWhisperPrompt(dictionaryPrompt, target);
  }

  finalizeChineseScript(text: string, settings = this.#needs.getSettings()): Promise<string> {
    const { rules } = this.#needs;
    const language = this.getEffectiveOutputLanguage(settings);
    const target = rules.resolveChineseScriptTarget(language, settings.chineseScriptPreference, text);
    return rules.applyChineseScript(text, target);
  }

  /** The script bias dilutes a dictionary of one or two terms, so that is tested by itself as well. */
  isDictionaryEcho(transcript: string): boolean {
    const { rules } = this.#needs;
    return (
      rules.matchesDictionaryPrompt(transcript, this.getCustomDictionaryPrompt()) ||
      rules.matchesDictionaryPrompt(transcript, this.getWhisperPrompt())
    );
  }

  async processTranscription(transcript: string, source: string): Promise<string> {
    const { dictation, processTranscriptionCore } = this.#needs;
    const text = await processTranscriptionCore(transcript, source, dictation);
    return dictation.isCancelled ? text : this.finalizeChineseScript(text);
  }
}
