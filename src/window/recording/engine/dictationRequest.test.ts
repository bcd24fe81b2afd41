/*
 * Checks how a dictation's captures are kept and handed over, and how its languages are chosen. A
 * begin call stores a promise in the request, the matching consume call takes it out, and
 * setVoiceAgentRequested clears what is left. The call counts on the bridge mocks show whether a
 * consume used the stored promise or asked the bridge anew. The second group runs
 * DictationLanguage over small text rules whose results can be worked out by hand.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { DictationLanguage, type TextRules } from './dictationLanguage.ts';
import { DictationRequest } from './dictationRequest.ts';

/**
 * The tests compare this and the selection with toBe, so the very object from the bridge has to
 * come out, not an equal copy.
 */
const picture = { mediaType: 'image/jpeg' as const, data: 'AAAA' };
const selection = { status: 'editable' as const, sessionId: 's1' };

function createRequest() {
  const bridge = {
    captureScreenContext: vi.fn<() => Promise<typeof picture | null>>(async () => picture),
    captureSelectedText: vi.fn(async () => selection),
  };
  const debug = vi.fn();
  const request = new DictationRequest({
    bridge,
    // The request passes this on as probeEditable, which the first test expects to be true.
    getSettings: () => ({ autoPasteEnabled: true }),
    logger: { ...silentLogger, debug },
  });
  return { request, bridge, debug };
}

// The fake clock has to be in place before a request sets its time limit, or advancing it would
// not end the wait.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('what is captured at the press', () => {
  it('is given once', async () => {
    const { request, bridge } = createRequest();
    // Nothing was begun, so the answer is null and the bridge is not asked.
    expect(await request.consumeScreenContext()).toBeNull();
    request.beginScreenContextCapture();
    request.beginSelectionCapture();
    expect(await request.consumeScreenContext()).toBe(picture);
    expect(await request.consumeSelectionCapture()).toBe(selection);
    expect(await request.consumeScreenContext()).toBeNull();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(1);
    // Unlike the screen context, a selection that was not begun is captured on demand: the earlier
    // consume emptied the field, so this makes the second call.
    await request.consumeSelectionCapture();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(2);
    expect(bridge.captureSelectedText).toHaveBeenLastCalledWith({ probeEditable: true });
  });

  it('never holds the command up: a picture that does not come counts as none', async () => {
    const { request, bridge, debug } = createRequest();
    bridge.captureScreenContext.mockReturnValueOnce(new Promise(() => undefined));
    request.beginScreenContextCapture();
    // Not awaited yet: the picture never comes, and the clock that ends the wait moves only on the
    // next line.
    const context = request.consumeScreenContext();
    await vi.advanceTimersByTimeAsync(3000);
    expect(await context).toBeNull();
    expect(debug).toHaveBeenCalledWith('SCREEN_CONTEXT_UNAVAILABLE', {}, 'reasoning');
  });

  it('keeps a failed selection for the command that asks for it', async () => {
    const { request, bridge } = createRequest();
    bridge.captureSelectedText.mockRejectedValueOnce(new Error('no selection'));
    request.beginSelectionCapture();
    // Lets the rejection happen while nobody has consumed it. Without the empty catch in
    // beginSelectionCapture it would count as unhandled and fail the run; the stored promise still
    // rejects for its consumer.
    await vi.advanceTimersByTimeAsync(0);
    await expect(request.consumeSelectionCapture()).rejects.toThrow('no selection');
  });

  it('does not reach the next dictation, nor do directives', async () => {
    const { request, bridge } = createRequest();
    request.beginScreenContextCapture();
    request.beginSelectionCapture();
    request.bank({ selectionEdit: { sessionId: 's1' } });
    // Even false clears everything, because forgetCaptures runs whatever the value is.
    request.setVoiceAgentRequested(false);
    expect(await request.consumeScreenContext()).toBeNull();
    expect(request.takePendingResultExtras()).toEqual({});
    await request.consumeSelectionCapture();
    // One call came from the begin, the other from the consume that found its promise forgotten.
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(2);
  });

  it('gives way to text selected in the assistant, which is cut to its limit', async () => {
    const { request, bridge } = createRequest();
    request.beginSelectionCapture();
    // Blank text counts as no selection, so the capture already begun stays and the count remains
    // 1.
    request.setAssistantSelectionContext({ text: '  ', sourceMessageId: 'm1' });
    await request.consumeSelectionCapture();
    expect(bridge.captureSelectedText).toHaveBeenCalledTimes(1);
    // The space has to go before the cut: cutting 7001 characters to 6000 first and trimming then
    // would leave 5999.
    request.setAssistantSelectionContext({ text: ` ${'x'.repeat(7000)}`, sourceMessageId: 'm1' });
    expect(request.consumeAssistantSelectionContext()).toEqual({
      text: 'x'.repeat(6000),
      sourceMessageId: 'm1',
    });
    expect(request.consumeAssistantSelectionContext()).toBeNull();
  });
});

describe('the languages of a dictation', () => {
  const rules: TextRules = {
    getDictionaryHintWords: ({ customDictionary }) => [...customDictionary],
    matchesDictionaryPrompt: (text, prompt) => text === prompt,
    // The target comes first, so "traditional" and "Orvane" give "traditional Orvane"; with
    // neither, the empty join becomes null.
    mergeWhisperPrompt: (prompt, target) => [target, prompt].filter(Boolean).join(' ') || null,
    resolveChineseScriptTarget: (language) => (language === 'zh-TW' ? 'traditional' : null),
    applyChineseScript: async (text, target) => (target ? `${text} in ${target}` : text),
  };
  // The cast is needed because other settings are absent. The script preference is undefined,
  // which the rule above ignores.
  const values = {
    preferredLanguage: 'zh-TW',
    translationSourceLanguage: '',
    translationTargetLanguage: 'zh-TW',
    customDictionary: ['Orvane'],
  } as unknown as RecordingSettings;

  function createLanguage(settings = values) {
    const { request } = createRequest();
    const language = new DictationLanguage({
      request,
      getSettings: () => settings,
      rules,
      processTranscriptionCore: async (transcript) => transcript.trim(),
    });
    return { request, language };
  }

  it('steer the speech engine by its prompt and fix the script afterwards', async () => {
    const { language } = createLanguage();
    expect(language.getWhisperPrompt()).toBe('traditional Orvane');
    expect(language.getWhisperPrompt(values, null)).toBe('traditional');
    expect(await language.processTranscription(' text ', 'local')).toBe('text in traditional');
    expect(await language.processTranscription(' text ', 'local', () => true)).toBe('text');
  });

  it('move to the target only with a finished translation', async () => {
    const { request, language } = createLanguage();
    request.setTranslationRequested(true);
    expect(language.getEffectiveSttLanguage()).toBe('auto');
    expect(language.getEffectiveOutputLanguage()).toBe('auto');
    request.translationApplied = true;
    expect(language.getEffectiveOutputLanguage()).toBe('zh-TW');
    // A new request sets translationApplied back to false, so a finished translation does not
    // count for the next one.
    request.setTranslationRequested(true);
    expect(language.getEffectiveOutputLanguage()).toBe('auto');
  });

  it('tell an echo of the dictionary, with the script sentence or without', () => {
    const { language } = createLanguage();
    expect(
      ['Orvane', 'traditional Orvane', 'Orvane works'].map((text) => language.isDictionaryEcho(text)),
    ).toEqual([true, true, false]);
    // With no words the joined prompt is empty, and that is given as null.
    expect(
      createLanguage({ ...values, customDictionary: [] }).language.getCustomDictionaryPrompt(),
    ).toBeNull();
  });
});
