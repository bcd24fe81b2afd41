/*
 * Feeds tables of texts to the pure helpers for spacing, window handles and paste targets, then
 * runs pasteDictation against the fakes that aRequest builds. A test sets up the pill, the
 * platform or a single need before it starts the paste, and afterwards compares what reached
 * pasteText, writeClipboard or watchPastedText. Timers are real here, so the pauses for handing
 * over the focus, 80 ms after a blur and 120 ms after hiding, do pass while the tests run.
 */
import { basename } from 'node:path';
import { expect, it, vi } from 'vitest';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { Platform } from '../../../shared/platform.ts';
import { FakeWindow } from '../../windows/testing/fakeShell.ts';
import type { PasteTarget, WindowsTarget } from '../target/pasteTarget.ts';
import { pasteDictation } from './pasteDictation.ts';
import { isRestorablePasteTarget, parseWindowHandle } from './restorablePasteTarget.ts';
import { applySmartSpacing } from './smartSpacing.ts';

// The texts in the spread line expect themselves: they are empty, end in white space already, or
// end in a script that puts no spaces between words.
it.each([
  ['Hello.', 'Hello. '],
  ['안녕', '안녕 '],
  ['gut 😀', 'gut 😀 '],
  ...['', 'done ', 'line\n', '漢字', 'ひらがな', 'カタカナ', '好。', '好！'].map((text) => [text, text]),
])('ends %j as %j, for the next dictation to follow', (text, expected) => {
  expect(applySmartSpacing(text ?? '')).toBe(expected);
});

// The letter before the caret is "3", which ends a word, so a text that begins with a word gets a
// space in front. A numbered list of several lines gets none, as it is to start on its own line,
// and neither does a Han character.
it.each([
  ['Thanks.', ' Thanks. '],
  ['Thanks.\n\nSee you.', ' Thanks.\n\nSee you. '],
  ['1. Milk\n2. Eggs', '1. Milk\n2. Eggs '],
  ['回', '回'],
])('writes %j behind a word as %j', (text, expected) => {
  expect(applySmartSpacing(text, '3')).toBe(expected);
});

// Handles are compared as bigint because the largest one here, sixteen times "f", is beyond what a
// number holds exactly. An empty text has to give null and not zero.
it.each([
  ['0x1A', 26n],
  ['0000001a', 26n],
  ['ffffffffffffffff', 0xffffffffffffffffn],
  ['', null],
  ['window', null],
])('reads the handle %j', (text, expected) => {
  expect(parseWindowHandle(text)).toBe(expected);
});

// Our only real window has the handle 26, which is 0x1a. So "1a" under our own name, in whatever
// case, may come back, while "1b" (27) and the unreadable "none" may not. A program with another
// name, or with none, passes without a look at its handle.
it.each([
  [{ id: '1a', exeName: 'notepad.exe' }, true],
  [{ id: '1a', exeName: null }, true],
  [{ id: '1a', exeName: 'ORVANE.exe' }, true],
  [{ id: '1b', exeName: 'orvane.exe' }, false],
  [{ id: 'none', exeName: 'orvane.exe' }, false],
  [null, false],
])('brings %j back: %s', (target, expected) => {
  expect(isRestorablePasteTarget({ target, ownExeName: 'Orvane.exe', ownWindowHandles: [26] })).toBe(
    expected,
  );
});

/**
 * By default no target gets activated, so pasteDictation goes on to take the focus from the
 * sending window. The pill records its events in the order in which they happen.
 */
function aRequest(platform: Platform, activated = false) {
  const pill = new FakeWindow(1, { path: '/' });
  const events: string[] = [];
  for (const event of ['hide', 'show', 'blur'] as const) pill.on(event, () => events.push(event));
  const pasteText = vi.fn(async () => ({ pasted: true, method: 'test', restoreComplete: Promise.resolve() }));
  const writeClipboard = vi.fn(async () => ({ success: true }) as const);
  const watchPastedText = vi.fn();
  // Carries the name of the running executable, so that the check for our own windows applies. Its
  // id 0x5 is the handle of the panel in windows() below.
  const target: WindowsTarget = {
    kind: 'win-hwnd',
    id: '0x5',
    windowClass: null,
    exeName: basename(process.execPath),
    isTerminal: false,
  };
  const needs = {
    platform,
    line: new SerialQueue(),
    clipboard: { pasteText, writeClipboard },
    selection: { getWinTarget: async () => target, settledTarget: async (): Promise<PasteTarget> => target },
    monitor: { activateTargetPid: async () => activated, lastTargetPid: 7 },
    corrections: { watchPastedText },
    windows: () => [pill, new FakeWindow(5, { path: '/?panel=true' })],
    isOnboardingDemoActive: () => false,
  };
  return { needs, pill, events, pasteText, writeClipboard, watchPastedText };
}

// The columns after the platform say whether the target program could be activated and whether the
// pill has the focus. Only a focused pill without an activated target has to give way: by hide and
// show on macOS, by blur elsewhere.
it.each<[string, Platform, boolean, boolean, string[]]>([
  ['takes the focus from the pill', 'linux', false, true, ['blur']],
  ['hides the pill for a moment', 'darwin', false, true, ['hide', 'show']],
  ['leaves the pill alone when its target is in front', 'darwin', true, true, []],
  ['leaves a pill without the focus alone', 'linux', false, false, []],
])('%s on %s', async (_, platform, activated, focused, expected) => {
  const { needs, pill, events, pasteText } = aRequest(platform, activated);
  pill.focused = focused;
  const options = { sendingWindow: pill };
  expect(await pasteDictation(needs, 'Hello', options)).toEqual({ success: true, pasted: true });
  // The options of the caller reach pasteText unchanged, next to a targetWindow that stays null on
  // every platform but Windows.
  expect([events, pasteText.mock.calls]).toEqual([
    expected,
    [['Hello ', { ...options, targetWindow: null }]],
  ]);
});

it('keeps the text on the clipboard when the pill cannot give the focus to anybody', async () => {
  const { needs, pill, pasteText, writeClipboard } = aRequest('linux');
  pill.focused = true;
  // No blur event comes and the pill stays focused. The wait therefore runs out after 500 ms, and
  // the check for Linux puts the text on the clipboard instead of pasting it into the pill.
  pill.blur = () => undefined;
  const pasting = pasteDictation(needs, 'Hello', { sendingWindow: pill });
  await expect(pasting).rejects.toThrow('no program was in front');
  expect([writeClipboard.mock.calls, pasteText.mock.calls]).toEqual([[['Hello ', pill]], []]);
});

it('brings the window back on Windows, also one of our own', async () => {
  const { needs, pasteText } = aRequest('win32');
  await pasteDictation(needs, 'Hello ', { restoreClipboard: false });
  // The text ends in a space already and gets no second one. The target is our own executable, yet
  // 0x5 is among our window handles, so its id is passed on as it was written.
  expect(pasteText).toHaveBeenCalledWith('Hello ', { restoreClipboard: false, targetWindow: '0x5' });
});

// What is watched is the text as dictated, "Hello" without the space that was pasted behind it,
// along with the target's pid 7 and the value of heard.
it.each([
  [true, [['Hello', 7, null]]],
  [false, []],
])('has the corrections of a text watched that was pasted: %s', async (pasted, expected) => {
  const { needs, pasteText, watchPastedText } = aRequest('darwin');
  pasteText.mockResolvedValue({ pasted, method: 'test', restoreComplete: Promise.resolve() });
  await pasteDictation(needs, 'Hello', { heard: null });
  expect(watchPastedText.mock.calls).toEqual(expected);
});

it('pastes nothing while the demo shows the text itself', async () => {
  const { needs, pasteText } = aRequest('linux');
  // The demo is asked before the queue and the clipboard are touched. The answer is still a
  // success, only with nothing pasted.
  const answer = await pasteDictation({ ...needs, isOnboardingDemoActive: () => true }, 'Hello', {});
  expect([answer, pasteText.mock.calls]).toEqual([{ success: true, pasted: false }, []]);
});

// Where a file name is expected, the single full stop goes and no space is added, but three dots
// stay. The last row shows that a file dialog counts as such a place even in a program that
// otherwise takes ordinary text.
it.each<[text: string, windowClass: string, expected: string, dialog?: { isFileDialog: true }]>([
  ['Holiday photos.', 'thunar thunar', 'Holiday photos'],
  ['And so on...', 'org.gnome.nautilus', 'And so on...'],
  ['Holiday photos.', 'org.kde.kate', 'Holiday photos. '],
  ['Holiday photos.', 'chromium', 'Holiday photos', { isFileDialog: true }],
])('writes %j in %s as %j', async (text, windowClass, expected, dialog) => {
  const { needs, pasteText } = aRequest('linux');
  needs.selection.settledTarget = async () => ({ kind: 'x11-window', id: '1', windowClass, ...dialog });
  await pasteDictation(needs, text, {});
  expect(pasteText).toHaveBeenCalledWith(expected, expect.anything());
});

// The pair holds what stands before and behind the caret. Between "a" and " A" the capital starts
// a new sentence, so the stop stays: " Lindqvist.". Between " " and " a" the sentence goes on, so
// it goes: "Lindqvist". A line break behind the caret, or at the end of the text itself, also
// keeps the stop.
it.each<[isName: boolean, beside: string[], expected: string, text?: string]>([
  [true, ['', ''], 'Lindqvist '],
  [false, ['', ''], 'Lindqvist. '],
  [false, [' ', 'A'], 'Lindqvist. '],
  [false, ['a', ' A'], ' Lindqvist.'],
  [false, [' ', ' a'], 'Lindqvist'],
  [false, ['a', '.'], ' Lindqvist'],
  [false, ['a', '،'], ' Lindqvist'],
  [false, ['a', '。'], ' Lindqvist'],
  [false, ['a', '\u00a0?'], ' Lindqvist'],
  [false, ['a', '\nt'], ' Lindqvist. '],
  [false, [' ', ' a'], 'Lindqvist.\n\n', 'Lindqvist.\n\n'],
  [false, [',', ')'], ' Lindqvist.'],
  [false, ['(', ''], 'Lindqvist. '],
  [false, ['画', ''], 'Lindqvist. '],
])(
  'into our own field, for a name: %s, and between %j, it writes %j',
  async (isName, beside, expected, text = 'Lindqvist.') => {
    const { needs, pill, pasteText } = aRequest('linux');
    // One stub answers different scripts: a question that mentions data-title learns whether the
    // field takes a name, any other gets the pair of letters.
    const evaluate = async (question: string) => (question.includes('data-title') ? isName : beside) as never;
    const panel = Object.assign(new FakeWindow(5, { path: '/?panel=true' }), { evaluate });
    panel.focused = true;
    await pasteDictation({ ...needs, windows: () => [pill, panel] }, text, {});
    expect(pasteText).toHaveBeenCalledWith(expected, expect.anything());
  },
);

it('writes no word for a text that is missing', async () => {
  const { needs, pasteText } = aRequest('linux');
  // The cast gets undefined past the type checker, as a page could send it at run time. The guard
  // throws before anything is queued.
  await expect(pasteDictation(needs, undefined as never, {})).rejects.toThrow('Only a text can be pasted');
  expect(pasteText).not.toHaveBeenCalled();
});
