import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { FakeWindow } from '../../windows/testing/fakeShell.ts';
import { ShellClipboard } from '../clipboard/shellClipboard.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { TextEditMonitor } from '../target/textEditMonitor.ts';
import { FakeClipboard } from '../testing/fakeClipboard.ts';
import { FakeKeyboard } from '../testing/fakeKeyboard.ts';
import { type Answers, FakePrograms, failed } from '../testing/fakePrograms.ts';
import { readSelection } from './readSelection.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** `copied` is what the program in front puts on the clipboard when it is told to copy. */
function aDesktop(
  platform: Platform,
  answers: Answers,
  copied: string | null,
  inFront: PasteTarget | null = null,
  { marked = null, ownPage = null }: { marked?: string | null; ownPage?: ShellWindow | null } = {},
) {
  const shell = new FakeClipboard();
  if (marked) shell.held.primary = { text: marked };
  const programs = new FakePrograms(answers);
  const { run } = programs;
  programs.run = (program, args, options) => {
    if (args.includes('--copy') || args.includes('ctrl+Insert') || program === 'wtype') {
      if (copied !== null) shell.held.clipboard = { text: copied };
    }
    return run(program, args, options);
  };
  const read = async (expected: PasteTarget | null) => {
    const reading = readSelection(
      {
        platform,
        programs,
        clipboard: new ShellClipboard({ platform, clipboard: shell, programs }),
        forgetSoon: () => undefined,
        monitor: new TextEditMonitor({ platform, programs, logger: silentLogger }),
        keyboard: Object.assign(new FakeKeyboard(), { state: 'unavailable', remembers: false }),
        findTarget: async () => inFront,
        ownWindows: () => (ownPage === null ? [] : [ownPage]),
      },
      expected,
      { probeEditable: true },
    );
    await vi.advanceTimersByTimeAsync(2500);
    return reading;
  };
  return { read, programs };
}

const x11 = (windowClass: string): PasteTarget => ({ kind: 'x11-window', id: '7', windowClass });
const onBus: PasteTarget = { kind: 'atspi-pid', id: '42' };
const unnamed: PasteTarget = { kind: 'unnamed', id: 'in front' };
const helper = { 'linux-fast-paste': {} };
const editable = { 'linux-text-monitor': { stdout: 'EDITABLE 100 0\n' } };
const aTerminal = { ps: { stdout: 'gnome-terminal-\n' } };
const b64 = (text: string) => Buffer.from(text).toString('base64');

it.each<[string, Answers, string | null, PasteTarget, object]>([
  ['a text', helper, 'text', x11('editor'), { status: 'selected', text: 'text' }],
  ['a text, by xdotool', { xdotool: {} }, 'text', x11('editor'), { status: 'selected', text: 'text' }],
  ['a caret', { ...helper, ...editable }, null, x11('editor'), { status: 'editable', beside: ['d', ''] }],
  ['no caret', helper, null, x11('editor'), { status: 'none' }],
  ['nothing in a terminal', { ...helper, ...editable }, 'text', x11('xterm'), { status: 'none' }],
  [
    'a text that can only be read',
    { ...helper, 'linux-text-monitor': { stdout: 'NOT_EDITABLE\n' } },
    'text',
    x11('viewer'),
    { status: 'readable', text: 'text' },
  ],
  ['no way to copy', {}, null, x11('editor'), { status: 'unavailable', code: 'copy_failed' }],
  [
    'no safe way where the window may be a terminal',
    helper,
    'text',
    { kind: 'kde-window', id: 'a', windowClass: null, pid: null },
    { status: 'unavailable', code: 'copy_failed' },
  ],
  [
    'a text on the accessibility bus',
    { 'linux-fast-paste': { stdout: `ATSPI_SELECTED 42 ${b64('два\nслова')}\n` } },
    null,
    onBus,
    { status: 'selected', text: 'два\nслова' },
  ],
  [
    'a caret on that bus',
    { 'linux-fast-paste': { stdout: 'ATSPI_NONE 42\n' }, ...editable },
    null,
    onBus,
    { status: 'editable' },
  ],
  [
    'what can only be read in a terminal on that bus',
    { 'linux-fast-paste': { stdout: `ATSPI_SELECTED 42 ${b64('rm')}\n` }, ...editable, ...aTerminal },
    null,
    onBus,
    { status: 'readable', text: 'rm' },
  ],
  [
    'another program on that bus',
    { 'linux-fast-paste': { stdout: 'ATSPI_NONE 43\n' } },
    null,
    onBus,
    { status: 'target_changed' },
  ],
  [
    'a text by copying where that bus does not tell it',
    { 'linux-fast-paste': failed, wtype: {}, ps: { stdout: 'soffice.bin\n' } },
    'text',
    onBus,
    { status: 'selected', text: 'text' },
  ],
  [
    'a text in a program that nobody names',
    { wtype: {}, ps: { stdout: 'gnome-terminal-\nfirefox-esr\n' } },
    'text',
    unnamed,
    { status: 'selected', text: 'text' },
  ],
  [
    'no way in a program that nobody names',
    { ps: { stdout: 'firefox-esr\n' } },
    'text',
    unnamed,
    { status: 'unavailable', code: 'accessibility_unavailable' },
  ],
  [
    'no safe way where that may be a terminal',
    { wtype: {}, ps: { stdout: 'kitty\nfirefox-esr\n' } },
    'text',
    unnamed,
    { status: 'unavailable', code: 'accessibility_unavailable' },
  ],
])('finds %s on Linux', async (_, answers, copied, inFront, expected) => {
  const { read } = aDesktop('linux', answers, copied, inFront);
  expect(await read(inFront)).toMatchObject(expected);
});

it.each([
  [42, { status: 'selected', text: 'text' }],
  [43, { status: 'target_changed' }],
])('knows a busy program by its process when only the desktop names it: %s', async (pid, expected) => {
  const window: PasteTarget = { kind: 'sway-window', id: '8', windowClass: 'libreoffice-writer', pid };
  const { read } = aDesktop('linux', { wtype: {} }, 'text', window);
  expect(await read(onBus)).toMatchObject(expected);
});

it('finds what is marked in a terminal without a copy', async () => {
  const { read, programs } = aDesktop('linux', helper, 'copied', x11('xterm'), { marked: 'E: not found' });
  expect(await read(x11('xterm'))).toMatchObject({ status: 'readable', text: 'E: not found' });
  expect(programs.runs).toEqual([]);
});

it.each([
  ['text', null, { status: 'editable' }],
  ['question', null, { status: 'none' }],
  ['question', 'text', { status: 'selected' }],
  ['no', null, { status: 'none' }],
  ['no', 'text', { status: 'readable' }],
])(
  'asks our own page in front which field it has, and to copy only what is marked: %s',
  async (field, copied, expected) => {
    const answer = (question: string) => {
      if (question.includes('isCollapsed')) return copied === null;
      return question.includes('data-question') ? field === 'question' : field !== 'no';
    };
    const evaluate = async (question: string) => answer(question) as never;
    const ownPage = Object.assign(new FakeWindow(5, { path: '/?panel=true' }), { focused: true, evaluate });
    const inFront = x11('orvane');
    const { read, programs } = aDesktop('linux', helper, copied, inFront, { ownPage });
    expect(await read(inFront)).toMatchObject(expected);
    expect(programs.runs).toHaveLength(copied === null ? 0 : 1);
  },
);

it('never sends a copy to a terminal, nor to another window than that of the press', async () => {
  const { read, programs } = aDesktop('linux', helper, 'text', x11('xterm'));
  await read(x11('xterm'));
  expect(await read({ kind: 'x11-window', id: '9', windowClass: null })).toEqual({
    status: 'target_changed',
  });
  expect(programs.runs).toEqual([]);
});

const pid7: PasteTarget = { kind: 'mac-pid', pid: 7 };
/** A Mac with process 7 in front, whose helper answers this. */
const aMac = (stdout: string, copy: object = {}): Answers => ({
  osascript: ([, language]) => ({ stdout: language === 'JavaScript' ? '7\n' : 'UNAVAILABLE:\n' }),
  'macos-text-monitor': ([question]) => ({ stdout: question === '--selected-text' ? stdout : 'EDITABLE\n' }),
  'macos-fast-paste': copy,
});
it.each<[string, Answers, object]>([
  ['a text', aMac(`SELECTED_B64:${b64('a\nb')}\n`), { status: 'selected', text: 'a\nb' }],
  ['a text as it is', aMac('SELECTED:a\nb\n\n'), { status: 'selected', text: 'a\nb\n' }],
  ['a caret', aMac('EDITABLE_NONE:'), { status: 'editable' }],
  [
    'a terminal',
    { ...aMac('EDITABLE_NONE:'), ps: { stdout: '/System/iTerm.app/Contents/MacOS/x' } },
    { status: 'none' },
  ],
  ['no caret', aMac('NONE:\n'), { status: 'none' }],
  [
    'a text by copying',
    aMac('UNKNOWN:', { stdout: 'COPY_OK 7 Notes\n' }),
    { status: 'selected', text: 'copied' },
  ],
  ['a terminal by copying', aMac('UNKNOWN:', { stdout: 'COPY_OK 7 Alacritty\n' }), { status: 'readable' }],
  ['no answer', aMac('', failed), { status: 'unavailable', code: 'accessibility_unavailable' }],
])('finds %s on a Mac', async (_, answers, expected) => {
  expect(await aDesktop('darwin', answers, 'copied').read(pid7)).toMatchObject(expected);
});

it('finds no place for an answer in our own field for questions on a Mac', async () => {
  const evaluate = async () => true as never;
  const ownPage = Object.assign(new FakeWindow(5, { path: '/?panel=true' }), { focused: true, evaluate });
  const { read } = aDesktop('darwin', aMac('EDITABLE_NONE:'), null, null, { ownPage });
  expect(await read(pid7)).toMatchObject({ status: 'none' });
});

const terminal: PasteTarget = {
  kind: 'win-hwnd',
  id: '0x1',
  windowClass: null,
  exeName: 'wt.exe',
  isTerminal: true,
};
it.each<[string, string | null, PasteTarget, object]>([
  ['a text', 'text', { ...terminal, isTerminal: false }, { status: 'selected', text: 'text' }],
  ['a text in a terminal', 'text', terminal, { status: 'readable', text: 'text', target: terminal }],
  ['a caret', null, { ...terminal, isTerminal: false }, { status: 'editable' }],
  ['no caret in a terminal', null, terminal, { status: 'none' }],
  ['another window', 'text', { ...terminal, id: '0x2' }, { status: 'target_changed' }],
])('finds %s on Windows', async (_, copied, expected, read) => {
  const answers = {
    'windows-fast-paste.exe': { stdout: 'COPY_OK 0x1\r\n' },
    'windows-text-monitor.exe': { stdout: 'EDITABLE\r\n' },
  };
  expect(await aDesktop('win32', answers, copied).read(expected)).toMatchObject(read);
});
