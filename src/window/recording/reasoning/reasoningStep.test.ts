import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { OWN_SERVER, startReasoning } from '../../../../tests/reasoningTestBed.ts';
import { type ModelQuestion, refusal } from '../../../../tests/servers/providers/routes.ts';
import type { SelectionCapture } from '../../../shared/bridge/textInsertion.ts';
import { Dictation } from '../engine/dictation.ts';
import { createEngineState } from '../engine/engineState.ts';
import { ReasoningStep } from './reasoningStep.ts';

type Stored = NonNullable<Parameters<typeof startReasoning>[0]>;
type Answers = Parameters<typeof startReasoning>[1];

const CLEANUP: Stored = {
  cleanupMode: 'providers',
  cleanupProvider: 'groq',
  cleanupModel: 'openai/gpt-oss-20b',
};
const ASSISTANT: Stored = {
  dictationAgentMode: 'providers',
  dictationAgentProvider: 'anthropic',
  dictationAgentModel: 'claude-haiku-4-5',
};
const TRANSLATION: Stored = {
  useDictationTranslation: true,
  translationMode: 'self-hosted',
  translationRemoteUrl: OWN_SERVER,
  translationTargetLanguage: 'de',
};
const PICTURE = { mediaType: 'image/jpeg', data: 'cGljdHVyZQ==' } as const;
const SELECTED: SelectionCapture = { status: 'selected', sessionId: 's', text: 'Wordy', characterCount: 5 };

const NOT_APPLIED = 'hooks.audioRecording.selectionEditing.notAppliedTitle';

/** Translates and rewrites with a remark before the text, as models do however they are asked. */
function replyTo({ system, user }: ModelQuestion) {
  const marker = /__ORVANE_SELECTION_COMPLETE_\S+__/.exec(system)?.[0];
  const [, spoken = ''] = /<transcript>\n(.*)\n/.exec(user) ?? [];
  const cleaned = `${spoken.charAt(0).toUpperCase()}${spoken.slice(1)}.`;
  if (marker && /what/i.test(user)) return { text: `<answer>It says much.</answer>${marker}` };
  if (marker) return { text: `Here is a shorter version:\nBrief${marker}` };
  return { text: system.includes('German') ? 'Here is the German translation: “Übersetzt”' : cleaned };
}

function dictation(key: 'dictation' | 'assistant' | 'translation', stored: Stored, answers: Answers = {}) {
  const bed = startReasoning(stored, { captureSelectedText: () => ({ status: 'none' }), ...answers });
  bed.model.reply = replyTo;
  const notices: unknown[] = [];
  const state = createEngineState();
  state.callbacks = {
    onError: ({ code }) => notices.push(code),
    onTranslationFallback: ({ reason }) => notices.push(reason),
  };
  const spoken = new Dictation(
    { voiceAgentRequested: key === 'assistant', translationRequested: key === 'translation' },
    bed,
  );
  const step = new ReasoningStep({ ...bed, state, getAgentName: () => 'Velmor' });
  function cancel(): void {
    spoken.cancel();
    step.cancel();
  }
  async function say(words = ' spoken ') {
    const text = await step.processTranscriptionCore(words, 'test', spoken);
    return { text, ...spoken.takePendingResultExtras(), ...(notices.length > 0 && { notices }) };
  }
  return { ...bed, spoken, say, cancel };
}

const neverAnswers: ReturnType<typeof startReasoning>['scripts'][number] = (_request, signal) =>
  new Promise((_resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason));
  });

const UNANSWERED = { text: 'spoken', cleanupFailure: { messageKey: 'reasoning.errors.timedOut' } };

const ABOUT_IT = { selectedContext: { text: 'Wordy', sourceMessageId: null } };
const forPanel = (transcript: string, more?: object) => ({
  assistantConversation: { transcript, screenContext: null, ...more },
});

it.each<[string, Stored, string, object]>([
  ['stands without a model', {}, 'spoken', { text: 'spoken' }],
  ['stands with the clean-up off', { ...CLEANUP, useCleanupModel: false }, 'spoken', { text: 'spoken' }],
  ['is cleaned up', { ...CLEANUP, ...ASSISTANT }, 'I met Velmor', { text: 'I met Velmor.' }],
  [
    'goes to the assistant by name',
    { ...CLEANUP, ...ASSISTANT },
    'Hey Velmor, help',
    { text: 'Hey Velmor, help', ...forPanel('help') },
  ],
  [
    'is written down up to the order that ends it',
    { ...CLEANUP, ...ASSISTANT },
    'see you at nine hey Velmor, write a greeting',
    {
      text: 'see you at nine hey Velmor, write a greeting',
      ...forPanel('see you at nine write a greeting', { dictated: 'See you at nine.' }),
    },
  ],
  [
    'is written down up to the order in the script that its user reads',
    { ...ASSISTANT, preferredLanguage: 'zh-TW' },
    '我们明天见，Velmor，写一首诗',
    {
      text: '我们明天见，Velmor，写一首诗',
      ...forPanel('我们明天见，写一首诗', { dictated: '我們明天見。' }),
    },
  ],
  [
    'is cleaned up when the assistant has no model, and its user told so',
    CLEANUP,
    'Hey Velmor, help',
    { text: 'Hey Velmor, help.', notices: ['AGENT_MISSING'] },
  ],
  [
    'for an assistant without any model stands',
    {},
    'Hey Velmor, help',
    { text: 'Hey Velmor, help', notices: ['AGENT_MISSING'] },
  ],
  [
    'for an assistant that is switched off stands',
    { useDictationAgent: false },
    'Hey Velmor, help',
    { text: 'Hey Velmor, help' },
  ],
])('a dictation %s', async (_what, stored, spoken, outcome) => {
  expect(await dictation('dictation', stored).say(spoken)).toEqual(outcome);
});

it.each([
  ['<changed>\nSee you tomorrow at 9.', { text: 'See you tomorrow at 9.' }],
  ['<other>', forPanel('see you at nine make it nicer', { dictated: 'See you at nine.' })],
  ['Gladly! See you tomorrow.', forPanel('see you at nine make it nicer', { dictated: 'See you at nine.' })],
])('writes what was dictated before an order as that has changed it: %j', async (changed, outcome) => {
  const { say, model } = dictation('dictation', { ...CLEANUP, ...ASSISTANT });
  model.reply = (question) =>
    question.system.includes('CHANGING A DICTATION') ? { text: changed } : replyTo(question);
  const said = await say('see you at nine hey Velmor, make it nicer');
  expect(said).toEqual({ text: 'see you at nine hey Velmor, make it nicer', ...outcome });
});

it('leaves it to the panel of an assistant that is called by its name to say that its key is missing', async () => {
  const { say } = dictation('dictation', ASSISTANT, { getSecretKeyStatus: () => ({}) as never });
  expect(await say('Hey Velmor, help')).toEqual({ text: 'Hey Velmor, help', ...forPanel('help') });
});

it('tells that the key of the chosen model is missing, and cleans up the next dictation after it was entered', async () => {
  const held = { groq: false };
  const { say } = dictation('dictation', CLEANUP, { getSecretKeyStatus: () => held as never });
  const cleanupFailure = { messageKey: 'reasoning.errors.keyMissing' };
  expect(await say()).toMatchObject({ text: 'spoken', cleanupFailure });
  held.groq = true;
  expect(await say()).toEqual({ text: 'Spoken.' });
});

it.each([
  ['for that of another model', 'openai/gpt-oss-120b', 0],
  ['the next morning', 'openai/gpt-oss-20b', 12],
])('waits once for a clean-up that never answers, and again %s', async (_when, cleanupModel, hours) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { say, scripts, settings } = dictation('dictation', CLEANUP);
  scripts.push(neverAnswers);
  const first = say();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await first).toMatchObject(UNANSWERED);
  settings.keep({ cleanupModel });
  vi.setSystemTime(Date.now() + hours * 3_600_000);
  expect(await say()).toEqual({ text: 'Spoken.' });
});

it('sends a clean-up that never answered the next dictations without a wait, and waits again once it answers', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { say, scripts, requests, models } = dictation('dictation', CLEANUP);
  scripts.push(neverAnswers, neverAnswers, neverAnswers);
  const first = say();
  await vi.advanceTimersByTimeAsync(30_000);
  expect([await first, await say(), await say()]).toMatchObject([UNANSWERED, UNANSWERED, UNANSWERED]);
  expect(requests).toHaveLength(2);
  // Whoever gives up a dictation has not heard from the model either
  models.cancelAllRequests();
  await vi.advanceTimersByTimeAsync(0);
  expect(await say()).toMatchObject(UNANSWERED);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await say()).toMatchObject(UNANSWERED);
  await vi.advanceTimersByTimeAsync(0);
  expect([await say(), requests.length]).toEqual([{ text: 'Spoken.' }, 5]);
});

it('tries a clean-up that is out of reach again and again for one dictation only, until it is back', async () => {
  const { say, scripts, requests } = dictation('dictation', CLEANUP);
  const isGone = () => Promise.reject(new TypeError('fetch failed'));
  scripts.push(...Array.from({ length: 6 }, () => isGone));
  const counts: number[] = [];
  for (let number = 0; number < 3; number++) {
    expect(await say()).toMatchObject({ text: 'spoken', cleanupFailure: {} });
    counts.push(requests.length);
  }
  expect([counts, await say()]).toEqual([[4, 5, 6], { text: 'Spoken.' }]);
});

it.each([
  ['New paragraph, we wrote to her.', 'We wrote to her.', '\n\nWe wrote to her.'],
  ['We wrote to her. New line.', 'We wrote to her.', 'We wrote to her.\n'],
  [
    'Neuer Absatz. Punkt eins. Neue Zeile. Punkt zwei.',
    'Punkt eins.\nPunkt zwei.',
    '\n\nPunkt eins.\nPunkt zwei.',
  ],
  ['New paragraph.', '', '\n\n'],
  ['Um, uh.', 'You have said nothing.', ''],
  ['New line dancing starts today.', 'New line dancing starts today.', 'New line dancing starts today.'],
  ['New line dancing has begun.', 'The new line dancing has begun.', 'The new line dancing has begun.'],
  ['Write on the next line.', 'Write on the next line, please.', 'Write on the next line, please.'],
])('keeps the breaks that were spoken around a text: %s', async (spoken, cleaned, text) => {
  const { say, model } = dictation('dictation', CLEANUP);
  model.reply = () => ({ text: cleaned });
  expect(await say(spoken)).toEqual({ text });
});

describe('a translation', () => {
  it("needs no other model than its own server, and never listens for the assistant's name", async () => {
    const { say, spoken } = dictation(
      'translation',
      { ...TRANSLATION, ...ASSISTANT },
      { getSecretKeyStatus: () => ({}) as never },
    );
    expect(await say('Hey Velmor, help')).toEqual({ text: 'Übersetzt' });
    expect(spoken.translationApplied).toBe(true);
  });

  it.each<[string, Stored, object]>([
    [
      'without a target',
      { ...CLEANUP, ...TRANSLATION, translationTargetLanguage: '' },
      { text: 'Spoken.', notices: ['unreachable'] },
    ],
    ['without any model', {}, { text: 'spoken', notices: ['unreachable'] }],
    [
      'into the spoken language',
      { ...CLEANUP, ...TRANSLATION, translationSourceLanguage: 'de' },
      { text: 'Spoken.' },
    ],
  ])('%s leaves the language as it is', async (_what, stored, outcome) => {
    const { say, spoken } = dictation('translation', stored);
    expect([await say(), spoken.translationApplied]).toEqual([outcome, false]);
  });

  it('that never answers is waited for once', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { say, scripts, requests } = dictation('translation', TRANSLATION);
    scripts.push(neverAnswers);
    const first = say();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await first).toEqual({ text: 'spoken', notices: ['failed'] });
    expect(await say()).toEqual({ text: 'spoken', notices: ['failed', 'failed'] });
    await vi.advanceTimersByTimeAsync(0);
    expect([await say(), requests.length]).toMatchObject([{ text: 'Übersetzt' }, 3]);
  });

  it('goes on after a failed clean-up, and gives the spoken words when it fails itself', async () => {
    const { say, scripts, model } = dictation('translation', { ...CLEANUP, ...TRANSLATION });
    scripts.push(() => refusal(401, 'Wrong key'));
    const cleanupFailure = { message: 'Wrong key', messageKey: 'reasoning.errors.keyRejected' };
    expect(await say()).toEqual({ text: 'Übersetzt', cleanupFailure });
    model.reply = (question) => ({ ...replyTo(question), cutOff: question.system.includes('German') });
    expect(await say()).toEqual({ text: 'spoken', notices: ['failed'] });
  });

  it('that is cancelled during its clean-up is never sent, and leaves nothing for the next dictation', async () => {
    const { say, scripts, cancel, requests } = dictation('translation', { ...CLEANUP, ...TRANSLATION });
    scripts.push(() => new Promise(cancel));
    expect([await say(), requests.length]).toEqual([{ text: 'spoken' }, 1]);
  });
});

describe('a command', () => {
  const command = (stored: Stored, capture: SelectionCapture) =>
    dictation(
      'assistant',
      { ...CLEANUP, ...stored },
      { captureSelectedText: () => capture, captureScreenContext: () => PICTURE },
    );

  it.each<[Stored, SelectionCapture, object]>([
    [
      ASSISTANT,
      { status: 'unavailable', code: 'accessibility_unavailable' },
      forPanel('spoken', { remark: 'assistant.panel.selectionHidden' }),
    ],
    [ASSISTANT, { status: 'editable', sessionId: 's' }, forPanel('spoken', { deliverySessionId: 's' })],
    [{ autoPasteEnabled: false }, { status: 'editable', sessionId: 's' }, forPanel('spoken')],
    [{}, SELECTED, forPanel('spoken', ABOUT_IT)],
    [{ ...ASSISTANT, autoPasteEnabled: false }, SELECTED, forPanel('spoken', ABOUT_IT)],
    [ASSISTANT, { status: 'readable', text: 'Wordy', characterCount: 5 }, forPanel('spoken', ABOUT_IT)],
    [{}, { status: 'too_large' }, forPanel('spoken')],
  ])('goes to the panel (%#)', async (stored, capture, outcome) => {
    const { say, requests } = command(stored, capture);
    expect([await say(), requests]).toEqual([{ text: 'spoken', ...outcome }, []]);
  });

  it('about a part of the last reply leaves the selection in another program alone', async () => {
    const { say, spoken } = command(ASSISTANT, SELECTED);
    spoken.setAssistantSelectionContext({ text: 'A part', sourceMessageId: 'm' });
    expect(await say()).toEqual({
      text: 'spoken',
      ...forPanel('spoken', { selectedContext: { text: 'A part', sourceMessageId: 'm' } }),
    });
  });

  it.each<[SelectionCapture, string, string]>([
    [{ status: 'too_large' }, 'SELECTION_EDIT_TOO_LARGE', 'tooLarge'],
    [{ status: 'target_changed' }, 'SELECTION_EDIT_CAPTURE_FAILED', 'changed'],
    [{ status: 'unavailable', code: 'copy_failed' }, 'SELECTION_EDIT_CAPTURE_FAILED', 'unavailable'],
    [SELECTED, 'SELECTION_EDIT_REASONING_FAILED', 'reasoningFailed'],
  ])('delivers nothing over %j that it cannot rewrite', async (capture, code, text) => {
    const { say, model } = command(ASSISTANT, capture);
    model.reply = (question) => ({ text: replyTo(question).text.replace(/.*\sBrief/s, '') });
    await expect(say()).rejects.toMatchObject({
      code,
      selectionEditFatal: true,
      messageKey: `hooks.audioRecording.selectionEditing.${text}`,
    });
  });

  it('tells what keeps the model from rewriting where the user can mend it', async () => {
    const { say, scripts } = command(ASSISTANT, SELECTED);
    scripts.push(() => refusal(401, 'Wrong key'));
    await expect(say()).rejects.toMatchObject({
      selectionEditFatal: true,
      messageKey: 'reasoning.errors.keyRejected',
    });
  });

  it.each([
    ['What does this mean?', forPanel('What does this mean?', { ...ABOUT_IT, answer: 'It says much.' })],
    ['Make this say what I mean', { selectionEdit: { sessionId: 's' } }],
  ])('takes the answer to a question for no text, in one request: %s', async (spoken, outcome) => {
    const { say, requests } = command(ASSISTANT, SELECTED);
    expect(await say(spoken)).toMatchObject(outcome);
    expect(requests).toHaveLength(1);
  });

  it.each([
    ['Brief', forPanel('Shorten this', { ...ABOUT_IT, answer: 'Brief', remark: NOT_APPLIED })],
    [
      'Brief__ORVANE_SELECTION_COMPLETE_12ab__\n\nIt is shorter.',
      forPanel('Shorten this', { ...ABOUT_IT, answer: 'Brief\n\nIt is shorter.', remark: NOT_APPLIED }),
    ],
    ['Brief__ORVANE_SELECTION_COMPLETE_12ab__\n', { selectionEdit: { sessionId: 's' }, text: 'Brief' }],
  ])('replaces nothing where the model does not say that this is all: %j', async (text, outcome) => {
    const { say, model } = command(ASSISTANT, SELECTED);
    model.reply = () => ({ text });
    expect(await say('Shorten this')).toMatchObject(outcome);
  });

  it.each([
    ['Wordy. ', 'Brief '],
    [' wordy\n', ' Brief\n'],
    ['    indented', 'Brief'],
  ])('leaves the blanks and line breaks at the ends of the selection %j', async (selected, text) => {
    const { say } = command(ASSISTANT, { ...SELECTED, text: selected });
    expect(await say()).toMatchObject({ text });
  });

  it('rewrites what is marked in a note as that keeps it', async () => {
    const { say, model, questions } = command(ASSISTANT, { ...SELECTED, markdown: '**Wordy**' });
    model.reply = (question) => ({
      text: replyTo(question).text.replace('Brief', '```markdown\n- **Brief**\n```'),
    });
    expect(await say()).toMatchObject({ text: '- **Brief**', selectionEdit: { isMarkdown: true } });
    expect(questions).toMatchObject([{ user: expect.stringContaining('**Wordy**') }]);
  });

  it('rewrites the selection without the picture that the model refuses', async () => {
    const { say, spoken, scripts, questions, requests } = command(ASSISTANT, SELECTED);
    spoken.beginScreenContextCapture();
    scripts.push(() => refusal(400, 'Image too large'));
    expect(await say()).toEqual({
      text: 'Brief',
      selectionEdit: { sessionId: 's', command: { transcript: 'spoken', ...ABOUT_IT } },
      notices: ['SCREEN_CONTEXT_SKIPPED'],
    });
    expect(String(requests[0]?.body)).toContain(PICTURE.data);
    expect(questions).toMatchObject([
      { picture: undefined, system: expect.not.stringContaining('screenshot') },
    ]);
  });
});
