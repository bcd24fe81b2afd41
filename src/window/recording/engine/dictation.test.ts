/*
 * Pins down two contracts: what a `Dictation` captured at its press is handed out once and then
 * forgotten, and `DictationLanguage` picks prompt, languages and script from the settings and the
 * dictation's own flags. Both are driven through small factories with a mocked bridge and simple
 * text rules, so expected values can be worked out by hand. Time is faked throughout, which lets
 * the screenshot limit pass without waiting.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { Dictation, type DictationKind } from './dictation.ts';
import { DictationLanguage, type TextRules } from './dictationLanguage.ts';

const picture = { mediaType: 'image/jpeg' as const, data: 'AAAA' };
const selection = { status: 'editable' as const, sessionId: 's1' };

function createDictation(kind: DictationKind = {}) {
  const bridge = {
    captureScreenContext: vi.fn<() => Promise<typeof picture | null>>(async () => picture),
    captureSelectedText: vi.fn(async () => selection),
  };
  const debug = vi.fn();
  const dictation = new Dictation(kind, {
    bridge,
    getSettings: () => ({ autoPasteEnabled: true }),
    logger: { ...silentLogger, debug },
  });
  return { dictation, bridge, debug };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('what is captured at the press', () => {
  it('is given once', async () => {
    const { dictation, bridge } = createDictation();
    // Nothing was begun yet, so the answer is null and no screenshot is requested. Unlike the
    // selection, a picture is not captured on demand.
    expect(await dictation.consumeScreenContext()).toBeNull();
    dictation.beginScreenContextCapture();
    dictation.beginSelectionCapture();
    expect(await dictation.consumeScreenContext()).toBe(picture);
    expect(await dictation.consumeSelectionCapture()).toBe(selection);
    expect(await dictation.consumeScreenContext()).toBeNull();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(1);
    // The earlier consume emptied the slot, so this one captures afresh and the count goes from 1
    // to 2. `autoPasteEnabled` is what arrives as `probeEditable`.
    await dictation.consumeSelectionCapture();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(2);
    expect(bridge.captureSelectedText).toHaveBeenLastCalledWith({ probeEditable: true });
  });

  it('never holds the command up: a picture that does not come counts as none', async () => {
    const { dictation, bridge, debug } = createDictation();
    // A promise that never settles, so only the time limit can end the wait.
    bridge.captureScreenContext.mockReturnValueOnce(new Promise(() => undefined));
    dictation.beginScreenContextCapture();
    const context = dictation.consumeScreenContext();
    // One millisecond past the limit of 3000. The async variant also lets pending promise
    // callbacks run between timers.
    await vi.advanceTimersByTimeAsync(3001);
    expect(await context).toBeNull();
    expect(debug).toHaveBeenCalledWith('SCREEN_CONTEXT_UNAVAILABLE', {}, 'reasoning');
  });

  it('keeps a failed selection for the command that asks for it', async () => {
    const { dictation, bridge } = createDictation();
    bridge.captureSelectedText.mockRejectedValueOnce(new Error('no selection'));
    dictation.beginSelectionCapture();
    // Lets the rejection happen while nobody has consumed it. The empty catch in
    // `beginSelectionCapture` keeps it from counting as unhandled, yet the stored promise stays
    // rejected for the consumer below.
    await vi.advanceTimersByTimeAsync(0);
    await expect(dictation.consumeSelectionCapture()).rejects.toThrow('no selection');
  });

  it('gives way to text selected in the assistant, which is cut to its limit', async () => {
    const { dictation, bridge } = createDictation();
    dictation.beginSelectionCapture();
    // Blank text normalises to null, so the selection capture already under way is kept; consuming
    // it leaves the bridge at one call.
    dictation.setAssistantSelectionContext({ text: '  ', sourceMessageId: 'm1' });
    await dictation.consumeSelectionCapture();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(1);
    // Trimming has to come before cutting: the other way round, the leading space would take one
    // of the 6000 places and 5999 letters would remain.
    dictation.setAssistantSelectionContext({ text: ` ${'x'.repeat(7000)}`, sourceMessageId: 'm1' });
    expect(dictation.consumeAssistantSelectionContext()).toEqual({
      text: 'x'.repeat(6000),
      sourceMessageId: 'm1',
    });
    expect(dictation.consumeAssistantSelectionContext()).toBeNull();
  });
});

describe('the languages of a dictation', () => {
  const rules: TextRules = {
    getDictionaryHintWords: ({ customDictionary }) => [...customDictionary],
    matchesDictionaryPrompt: (text, prompt) => text === prompt,
    mergeWhisperPrompt: (prompt, target) => [target, prompt].filter(Boolean).join(' ') || null,
    resolveChineseScriptTarget: (language) => (language === 'zh-TW' ? 'traditional' : null),
    applyChineseScript: async (text, target) => (target ? `${text} in ${target}` : text),
  };
  const values = {
    preferredLanguage: 'zh-TW',
    translationSourceLanguage: '',
    translationTargetLanguage: 'zh-TW',
    customDictionary: ['Zavrel'],
  } as unknown as RecordingSettings;

  function createLanguage(settings = values, kind?: DictationKind) {
    const { dictation } = createDictation(kind);
    const language = new DictationLanguage({
      dictation,
      getSettings: () => settings,
      rules,
      processTranscriptionCore: async (transcript) => transcript.trim(),
    });
    return { dictation, language };
  }

  it('steer the speech engine by its prompt and fix the script afterwards', async () => {
    const { dictation, language } = createLanguage();
    // zh-TW gives the target "traditional", which the merge rule puts before the dictionary word.
    // An explicit null in the next call drops the dictionary and leaves the target alone.
    expect(language.getWhisperPrompt()).toBe('traditional Zavrel');
    expect(language.getWhisperPrompt(values, null)).toBe('traditional');
    expect(await language.processTranscription(' text ', 'local')).toBe('text in traditional');
    dictation.cancel();
    // Once cancelled, the text still passes through the core step, which trims it, but the script
    // step no longer touches it.
    expect(await language.processTranscription(' text ', 'local')).toBe('text');
  });

  it('move to the target only with a finished translation', async () => {
    const { dictation, language } = createLanguage(values, { translationRequested: true });
    expect(language.getEffectiveSttLanguage()).toBe('auto');
    expect(language.getEffectiveOutputLanguage()).toBe('auto');
    // Nothing but this flag changes, so a translation that was merely requested does not yet count
    // as text in the target language.
    dictation.translationApplied = true;
    expect(language.getEffectiveOutputLanguage()).toBe('zh-TW');
  });

  it('tell an echo of the dictionary, with the script sentence or without', () => {
    const { language } = createLanguage();
    // The first equals the bare dictionary prompt, the second the prompt merged with the script
    // target. The third only begins with the dictionary word, so it counts as real speech.
    expect(
      ['Zavrel', 'traditional Zavrel', 'Zavrel works'].map((text) => language.isDictionaryEcho(text)),
    ).toEqual([true, true, false]);
    for (const customDictionary of [[], ['Orvane']])
      expect(createLanguage({ ...values, customDictionary }).language.getCustomDictionaryPrompt()).toBeNull();
  });
});
