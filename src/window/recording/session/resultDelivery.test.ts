import { afterEach, expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { i18n } from '../../settings/index.ts';
import type { ToastOptions } from '../../ui/kit/toasts/index.ts';
import { aDictation } from '../testing/aDictation.ts';
import type { DictationTranscriptionResult } from '../types.ts';
import { DictationNotices } from './dictationNotices.ts';
import { ResultDelivery } from './resultDelivery.ts';
import type { AssistantCommand } from './sessionOptions.ts';

afterEach(() => localStorage.clear());

const dictation: DictationTranscriptionResult = { success: true, text: 'call my office', source: 'local' };

/** A delivery that notes, in order, everything that leaves it. */
function openDelivery(changes: object = {}) {
  const events: string[] = [];
  const toasts: ToastOptions[] = [];
  const commands: AssistantCommand[] = [];
  let isLocked = false;
  const engine = {
    shouldUseStreaming: () => false,
    warmupStreamingConnection: async () => true,
    pasteInTurn: (text: string) => void engine.safePaste(text),
    safePaste: vi.fn(async (text: string): Promise<boolean | null> => {
      events.push(`paste ${text}`);
      return true;
    }),
    saveTranscription: async ({ text }: DictationTranscriptionResult) => {
      events.push(`save ${text}`);
      return true;
    },
  };
  const bridge = {
    writeClipboard: vi.fn(async (text: string) => {
      events.push(`copy ${text}`);
      return { success: true };
    }),
    replaceSelectedText: vi.fn(async (_session: string, text: string) => {
      events.push(`replace ${text}`);
      return { success: true } as { success: boolean; code?: 'selection_changed' | 'paste_failed' };
    }),
  };
  const getOptions = () => ({
    toast: (toast: ToastOptions) => void toasts.push(toast),
    onShowTranscript: (text: string) => void events.push(`shown ${text}`),
    onAssistantCommand: (command: AssistantCommand) => void commands.push(command),
    onOnboardingAssistantCommand: (command: AssistantCommand) => void commands.push(command),
    onCleanupFailure: () => void events.push('clean-up failed'),
  });
  const settings = {
    snippets: [{ trigger: 'my office', replacement: '555 0100' }],
    autoPasteEnabled: true,
    keepTranscriptionInClipboard: false,
    useLocalWhisper: true,
    ...changes,
  };
  const notices = new DictationNotices({
    getOptions,
    translate: i18n.t,
    isForAssistant: () => false,
    canUserRead: () => !isLocked,
    retry: ({ tryAgain }) => tryAgain?.(),
  });
  const delivery = new ResultDelivery({
    engine,
    bridge,
    getSettings: () => settings,
    getOptions,
    notices,
    preview: {
      complete: (_dictation, text) => events.push(`preview ${text}`),
      hide: () => events.push('preview hidden'),
    },
    whenKeysAreUp: (act) => act(),
    isScreenLocked: () => isLocked,
    logger: silentLogger,
  });
  const spoken = aDictation();
  const deliver = async (result: Partial<DictationTranscriptionResult> = {}, of = spoken) => {
    of.wasSpoken = true;
    const text = delivery.deliver({ ...dictation, ...result }, of);
    await delay(0);
    return text;
  };
  const lock = (isOn: boolean) => {
    isLocked = isOn;
    notices.showMissing();
  };
  return { deliver, spoken, events, toasts, commands, engine, bridge, lock };
}

it('pastes the text with its snippets before it does anything else', async () => {
  const { deliver, spoken, events, engine } = openDelivery();
  expect(await deliver({ cleanupFailure: { message: 'No model' } })).toBe('call 555 0100');
  expect(events).toEqual([
    'paste call 555 0100',
    'preview call 555 0100',
    'preview hidden',
    'clean-up failed',
    'save call 555 0100',
  ]);
  expect(engine.safePaste.mock.calls[0]).toEqual([
    'call 555 0100',
    spoken,
    { restoreClipboard: true, allowClipboardFallback: false },
  ]);
});

it.each([
  [true, ['preview call 555 0100', 'copy call 555 0100', 'save call 555 0100']],
  [false, ['preview call 555 0100', 'save call 555 0100']],
])('without pasting, keeps the text on the clipboard: %s', async (keepTranscriptionInClipboard, expected) => {
  const { deliver, events } = openDelivery({ autoPasteEnabled: false, keepTranscriptionInClipboard });
  await deliver();
  expect(events).toEqual(expected);
});

it('tells once that this desktop does not say whether a text has arrived', async () => {
  const { deliver, toasts, engine } = openDelivery();
  engine.safePaste.mockResolvedValue(null);
  await deliver();
  await deliver();
  expect(toasts.map(({ title }) => title)).toEqual(['Your text is on the clipboard, too']);
});

it('has the text in the history although the paste still waits for the user', async () => {
  vi.useFakeTimers();
  const { deliver, events, engine } = openDelivery();
  engine.safePaste.mockReturnValue(new Promise(() => undefined));
  void deliver();
  await vi.advanceTimersByTimeAsync(1001);
  vi.useRealTimers();
  expect(events).toEqual(['preview call 555 0100', 'save call 555 0100']);
});

it('keeps texts that come while the screen is locked on a card for whoever unlocks it', async () => {
  const { deliver, events, toasts, lock } = openDelivery();
  lock(true);
  await deliver({ text: 'One.' });
  const edit = { ...selectionEdit, isMarkdown: true } as const;
  await deliver({ text: '**Two.**', selectionEdit: edit }, aDictation());
  expect([events.filter((event) => /paste|copy/.test(event)), toasts]).toEqual([[], []]);
  lock(false);
  expect(toasts).toMatchObject([
    { title: '2 texts are missing', description: 'The screen was locked when your text was ready.' },
  ]);
  const [retry, view] = toasts[0]?.actions ?? [];
  view?.onClick();
  retry?.onClick();
  expect(events.slice(-3)).toEqual(['shown One.\n\nTwo.', 'paste One.', 'paste Two.']);
});

it('says that nothing was heard, and keeps nothing', async () => {
  const { deliver, events, toasts } = openDelivery();
  expect(await deliver({ text: '' })).toBeNull();
  expect(events).toEqual(['preview hidden']);
  expect(toasts).toMatchObject([{ title: 'We didn’t catch that', presentation: 'dictation-error' }]);
  expect([await deliver({ text: '', rawText: 'Um, uh.' }), toasts.length]).toEqual([null, 1]);
});

const selectionEdit = {
  sessionId: 's1',
  command: { transcript: 'Call it', selectedContext: { text: 'old', sourceMessageId: null } },
};
it('replaces a selection by exactly what the model wrote', async () => {
  const { deliver, events, bridge } = openDelivery();
  await deliver({ selectionEdit });
  expect(events).toEqual([
    'replace call my office',
    'preview call my office',
    'preview hidden',
    'save call my office',
  ]);
  expect(bridge.replaceSelectedText.mock.calls[0]?.[0]).toBe('s1');
});

it('has only the words of what a note takes as Markdown stand elsewhere', async () => {
  const { deliver, events } = openDelivery();
  await deliver({ text: '- **Call** him', selectionEdit: { ...selectionEdit, isMarkdown: true } });
  expect(events).toEqual(['replace - **Call** him', 'preview Call him', 'preview hidden', 'save Call him']);
});

it.each([
  ['selection_changed', { remark: 'hooks.audioRecording.selectionEditing.notAppliedTitle', isLate: true }],
  ['paste_failed', {}],
] as const)('shows an edit that found no place, with what it was to replace: %s', async (code, more) => {
  localStorage.setItem('onboardingCompleted', 'true');
  const { deliver, toasts, commands, events, bridge } = openDelivery();
  bridge.replaceSelectedText.mockResolvedValue({ success: false, code });
  await deliver({ selectionEdit, rawText: 'as it was said' });
  expect(commands).toEqual([
    {
      text: 'Call it',
      attachment: null,
      selectedContext: selectionEdit.command.selectedContext,
      delivery: null,
      answer: 'call my office',
      ...more,
    },
  ]);
  expect([toasts, events.filter((event) => event.startsWith('copy'))]).toEqual([[], []]);
});

it('tells that a part is missing, and that the cloud helped out', async () => {
  const { deliver, toasts } = openDelivery();
  await deliver({ warning: 'truncated', source: 'openai-fallback' });
  expect(toasts.map(({ title }) => title)).toEqual(['Partial Transcription', 'Fallback Mode']);
});

const directive = {
  transcript: 'call my office',
  screenContext: { mediaType: 'image/jpeg', data: 'AAAA' },
  deliverySessionId: 'caret',
} as const;
it.each([
  [
    true,
    'caret',
    { mode: 'paste', sessionId: 'caret', restoreClipboard: true, allowClipboardFallback: false },
  ],
  [true, undefined, null],
  [false, 'caret', null],
])(
  'hands a command to the assistant (pasting %s, caret %s)',
  async (autoPasteEnabled, deliverySessionId, delivery) => {
    localStorage.setItem('onboardingCompleted', 'true');
    const { deliver, events, commands } = openDelivery({ autoPasteEnabled });
    await deliver({ assistantConversation: { ...directive, deliverySessionId } });
    expect(events).toEqual(['preview hidden', 'save call 555 0100']);
    expect(commands).toEqual([
      {
        text: 'call 555 0100',
        attachment: { image: 'AAAA', mediaType: 'image/jpeg' },
        selectedContext: null,
        delivery,
      },
    ]);
  },
);

it('writes what was dictated before a command, and has the answer follow it', async () => {
  localStorage.setItem('onboardingCompleted', 'true');
  const { deliver, events, commands } = openDelivery();
  await deliver({ assistantConversation: { ...directive, dictated: 'I am in my office.' } });
  expect(events.slice(0, 2)).toEqual(['paste I am in 555 0100.', 'preview I am in 555 0100.']);
  expect(commands).toMatchObject([{ text: 'call 555 0100', dictated: 'I am in my office.' }]);
});

it('copies an answer without a place only for who wants all his texts there', async () => {
  localStorage.setItem('onboardingCompleted', 'true');
  const { deliver, commands } = openDelivery({ keepTranscriptionInClipboard: true });
  await deliver({ assistantConversation: { ...directive, deliverySessionId: undefined } });
  expect(commands).toMatchObject([{ delivery: { mode: 'clipboard' } }]);
});
