/*
 * Runs the real `LinuxPaste`, desktop classes and `Ydotool` against fake programs and a fake
 * keyboard, and checks which commands are run, in which order, and what is reported. Answers given
 * to `FakePrograms` decide which programs are installed and whether they succeed. `aPaste` ties
 * these together and returns a function that pastes once. What a desktop has learnt lasts between
 * calls of the same function, which the test of the hanging keyboard needs.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { textDesktopOf } from '../linuxDesktop.ts';
import { lentText } from '../testing/fakeClipboard.ts';
import { FakeKeyboard } from '../testing/fakeKeyboard.ts';
import { type Answers, aSession, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { openDesktopKeys } from './desktops/openDesktopKeys.ts';
import { LinuxPaste } from './linuxPaste.ts';
import { Ydotool } from './ydotool.ts';

/**
 * Window 7 is used throughout, so a 7 in an expected command shows that the id found was handed on
 * to the tool.
 */
const window = (name: string) => `WINDOW 7\nCLASS ${name}\n`;
/** Our own helper finds a window of this class in front and fails to press any key. */
const helper =
  (name: string, press = failed) =>
  (args: readonly string[]) =>
    args.includes('--active-window') ? { stdout: window(name) } : press;
/**
 * Everything is installed and answers questions, but fails to press keys. A paste thus goes
 * through all ways that its desktop offers.
 */
const everything = {
  'linux-fast-paste': helper('Editor'),
  xdotool: failed,
  ydotool: (args: readonly string[]) => (args[0] === 'help' ? { stdout: 'bakers' } : failed),
  wtype: failed,
  swaymsg: {
    stdout: JSON.stringify({
      nodes: [{ app_id: 'foot' }, { focused: true, window: 7, window_properties: { class: 'Editor' } }],
    }),
  },
  // An empty object tells nothing of the window, so the chord expected on Hyprland is
  // Shift+Insert.
  hyprctl: (args: readonly string[]) => (args[0] === 'activewindow' ? { stdout: '{}' } : failed),
  pidof: {},
};

/**
 * Without `wayland` the session is X11, while an empty object gives a Wayland desktop of which
 * nothing more is known.
 */
function aPaste(programs: FakePrograms, wayland?: Partial<LinuxSessionInfo>, keyboard = new FakeKeyboard()) {
  const ydotool = new Ydotool(programs, {});
  const needs = { programs, ydotool, keyboard, logger: silentLogger };
  const desktop = openDesktopKeys(textDesktopOf(aSession(wayland)()), needs);
  const keys = new LinuxPaste({ ...needs, desktop });
  return async (request = {}) => {
    // Forgets the commands of an earlier call, so that `presses` belongs to this one alone. The
    // desktop itself is kept.
    programs.runs.length = 0;
    const outcome = await keys
      .press({ text: 'hello', ...lentText, ...request })
      .catch((error: Error) => error);
    // Questions about the window and the daemon are no presses. `activewindow` counts as one only
    // with ` -j` behind it, because the Hyprland shortcuts contain the word too and have to stay
    // in the list.
    const looks = /--active-window|help|pidof|activewindow -j|swaymsg/;
    return { outcome, presses: programs.runs.filter((run) => !looks.test(run)) };
  };
}

// The lists are the full order of `ways`. On sway, window 7 is an X11 program, which brings in the
// helper at the start and `xdotool` at the end. On Hyprland no window id is passed on, so both are
// missing.
it.each<[string, Partial<LinuxSessionInfo> | undefined, string[]]>([
  [
    'X11',
    undefined,
    [
      'linux-fast-paste --window 7',
      'xdotool windowactivate --sync 7 key ctrl+v',
      'ydotool key 42:1 110:1 110:0 42:0',
    ],
  ],
  [
    'sway, with an X11 program in front',
    { desktop: 'sway', xwaylandAvailable: true },
    [
      'linux-fast-paste --window 7',
      'wtype -M ctrl -k v -m ctrl -p VoidSymbol',
      'linux-fast-paste --uinput --shift-insert',
      'ydotool key 42:1 110:1 110:0 42:0',
      'xdotool windowactivate --sync 7 key ctrl+v',
    ],
  ],
  [
    'Hyprland, where nothing is known of the window in front',
    { desktop: 'hyprland' },
    [
      'wtype -M shift -k Insert -m shift -p VoidSymbol',
      'hyprctl dispatch hl.dsp.send_shortcut({ mods = "SHIFT", key = "Insert", window = "activewindow" })',
      'hyprctl dispatch sendshortcut SHIFT, Insert, activewindow',
      'linux-fast-paste --uinput --shift-insert',
      'ydotool key 42:1 110:1 110:0 42:0',
    ],
  ],
])('tries every way that works on %s, the best first', async (_, wayland, expected) => {
  const { outcome, presses } = await aPaste(new FakePrograms(everything), wayland)();
  expect(presses).toEqual(expected);
  expect(outcome).toMatchObject({ code: 'PASTE_SIMULATION_FAILED' });
});

// Each row sets the state of the keyboard, then names the method or error code expected and the
// chords that the keyboard got. In the last row the consent is not remembered and window 7 is an
// X11 program, so the helper goes first and the keyboard gets nothing.
it.each<[string, Partial<FakeKeyboard>, string, string[]]>([
  ['presses them once the user has agreed', { state: 'granted' }, 'portal', ['plain']],
  ['has him asked, and waits', { state: 'unasked' }, 'portal', ['plain']],
  ['respects a refusal', { state: 'refused' }, 'PASTE_SIMULATION_FAILED', []],
  [
    'presses them itself for X11 programs where the answer lasts for one start',
    { state: 'unasked', remembers: false },
    'xtest',
    [],
  ],
])('asks GNOME for its keys and %s', async (_, state, expected, pressed) => {
  // The helper would succeed in pressing here. Where `portal` is expected, that result also shows
  // that the helper was not tried before it.
  const programs = new FakePrograms({ 'linux-fast-paste': helper('Editor', {}) });
  const keyboard = Object.assign(new FakeKeyboard(), state);
  const { outcome } = await aPaste(programs, { desktop: 'gnome', xwaylandAvailable: true }, keyboard)();
  // The expected text is an error code or a method, told apart by its beginning.
  expect(outcome).toMatchObject(expected.startsWith('PASTE') ? { code: expected } : { method: expected });
  expect(keyboard.pressed).toEqual(pressed);
});

// The answer has an id but no class, so `findTarget` drops the window. Without an id the helper
// isn't offered, even though the keyboard remembers no consent, and the portal presses Ctrl+V.
it('takes no window for the one in front that GNOME names while a native program is', async () => {
  const programs = new FakePrograms({ 'linux-fast-paste': { stdout: 'WINDOW 7\n' } });
  const keyboard = Object.assign(new FakeKeyboard(), { remembers: false });
  const { outcome } = await aPaste(programs, { desktop: 'gnome', xwaylandAvailable: true }, keyboard)();
  expect([outcome, keyboard.pressed]).toMatchObject([{ method: 'portal' }, ['plain']]);
});

// The silent process 7 becomes the target's process, and `frontOf` turns it into an `atspi-pid`
// with the id `7`. The first argument is undefined as the way sets no settling time. The marked
// text is lent because an unknown program isn't given the plain chord.
it('waits on GNOME for a program that hangs before the keys, and pastes as in one that nobody knows', async () => {
  const silent = { stdout: 'SILENT ATSPI 7\n' };
  const programs = new FakePrograms({
    'linux-fast-paste': ([question]) => (question === '--atspi-target' ? silent : failed),
  });
  const keyboard = Object.assign(new FakeKeyboard(), { state: 'granted' });
  const [untilReady, lendPrimarySelection] = [vi.fn(async () => undefined), vi.fn(async () => undefined)];
  await aPaste(programs, { desktop: 'gnome' }, keyboard)({ untilReady, lendPrimarySelection });
  expect(untilReady).toHaveBeenCalledWith(undefined, { kind: 'atspi-pid', id: '7' });
  expect(lendPrimarySelection).toHaveBeenCalled();
});

// The helper presses Shift+Insert in an XTerm, as a later test shows, whereas the lent keyboard is
// told `terminal`.
it('has a terminal paste on its own keys beside a screen reader, also one that takes Shift+Insert only', async () => {
  const programs = new FakePrograms({ 'linux-fast-paste': helper('XTerm', {}) });
  const keyboard = new FakeKeyboard();
  await aPaste(programs, { desktop: 'gnome', xwaylandAvailable: true }, keyboard)();
  expect(keyboard.pressed).toEqual(['terminal']);
});

// The keyboard is still unasked and would put the question to the user. That `pressed` stays empty
// shows that `ydotool` came first.
it('asks nobody for keys who has set up a keyboard himself', async () => {
  const programs = new FakePrograms({ ydotool: { stdout: 'bakers' }, pidof: {} });
  const keyboard = Object.assign(new FakeKeyboard(), { state: 'unasked' });
  const { outcome } = await aPaste(programs, { desktop: 'gnome' }, keyboard)();
  expect([outcome, keyboard.pressed]).toMatchObject([{ method: 'ydotool' }, []]);
});

// The helper fails and `xdotool` works, which makes two presses. `ydotool` is installed too but
// must not run, or the text would be pasted twice.
it('stops at the first way that works', async () => {
  const programs = new FakePrograms({ ...everything, xdotool: {} });
  const { outcome, presses } = await aPaste(programs)();
  expect(outcome).toMatchObject({ method: 'xdotool', restoreAfterMs: 800 });
  expect(presses).toHaveLength(2);
});

// The helper ends with code 4 twice and then succeeds. It is run again within the same way, so
// three equal commands appear, and `xdotool` is never tried although it is installed.
it('waits for a held hotkey, which takes the keys of every program', async () => {
  const answers = [{ code: 4 }, { code: 4 }, {}];
  const fastPaste = (args: readonly string[]) =>
    args.includes('--active-window') ? { stdout: window('Editor') } : (answers.shift() ?? failed);
  const { outcome, presses } = await aPaste(
    new FakePrograms({ ...everything, 'linux-fast-paste': fastPaste }),
  )();
  expect(outcome).toMatchObject({ method: 'xtest' });
  expect(presses).toEqual(Array(3).fill('linux-fast-paste --window 7'));
});

// Konsole ignores the helper's keys, so `xdotool` is the first way and brings its settling time of
// 50. A second call of `untilReady` would mean that the helper had been offered as well.
it('looks at the hotkey last, after the time that the program in front settles', async () => {
  vi.useFakeTimers();
  // Registered at once, so that real timers return even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers());
  const untilReady = vi.fn(async () => undefined);
  const programs = new FakePrograms({ 'linux-fast-paste': helper('konsole'), xdotool: {} });
  expect((await aPaste(programs)({ untilReady })).outcome).toMatchObject({ method: 'xdotool' });
  expect(untilReady).toHaveBeenCalledExactlyOnceWith(50, {
    kind: 'x11-window',
    id: '7',
    windowClass: 'konsole',
  });
});

// The sender's number 7 has to match the id found, which is a string. The paste ends before the
// first way is asked for, hence no presses.
it('never takes the window that asks for the one in front', async () => {
  const { outcome, presses } = await aPaste(new FakePrograms(everything))({ sendingWindow: { nativeId: 7 } });
  expect([(outcome as Error).message, presses]).toEqual([
    expect.stringContaining('no program was in front'),
    [],
  ]);
});

// `wtype` would succeed here, so only the check for a focused workspace keeps the keys from being
// pressed.
it('presses nothing on an empty workspace, where the text would be lost', async () => {
  const swaymsg = { stdout: JSON.stringify({ nodes: [{ type: 'workspace', focused: true }] }) };
  const sway = { desktop: 'sway' } as const;
  const { outcome, presses } = await aPaste(new FakePrograms({ wtype: {}, swaymsg }), sway)();
  expect([(outcome as Error).message, presses]).toEqual([
    expect.stringContaining('no program was in front'),
    [],
  ]);
});

// Both the helper and `xdotool` succeed, so the one command expected is the first way offered for
// that terminal.
it.each([
  ['Gnome-terminal', 'linux-fast-paste --window 7 --terminal'],
  ['XTerm', 'linux-fast-paste --window 7 --shift-insert'],
  ['URxvt', 'linux-fast-paste --window 7 --shift-insert'],
  // It ignores the keys of our own helper
  ['konsole', 'xdotool windowactivate --sync 7 key shift+Insert'],
])('presses in %s what it pastes on', async (name, expected) => {
  const programs = new FakePrograms({ ...everything, 'linux-fast-paste': helper(name, {}), xdotool: {} });
  expect((await aPaste(programs)()).presses).toEqual([expected]);
});

// On X11 the editor takes Ctrl+V, which pastes the clipboard, so nothing is lent as marked. On the
// unknown Wayland desktop the kernel keyboard comes first and presses Shift+Insert, which makes
// the marked text necessary.
it('lends the text as marked too where a key pastes that, and only there', async () => {
  const lent: string[] = [];
  const request = { lendPrimarySelection: async () => void lent.push('marked') };
  const programs = new FakePrograms({ 'linux-fast-paste': helper('Editor', {}) });
  await aPaste(programs)(request);
  expect(lent).toEqual([]);
  // The keyboard of the kernel knows no other keys
  await aPaste(programs, { xwaylandAvailable: true })(request);
  expect(lent).toEqual(['marked']);
});

// `xdotool` fails to press keys but can type, so typing is reached as the last way. `ls -l` has no
// control character and goes in through standard input, not as an argument. A line feed, a
// carriage return and Ctrl+C are control characters, so for them typing isn't offered and the
// paste fails.
it('types into a terminal that cannot be made to paste, but never a line break', async () => {
  const xdotool = (args: readonly string[]) => (args.includes('type') ? {} : failed);
  const programs = new FakePrograms({ 'linux-fast-paste': helper('XTerm'), xdotool });
  const press = aPaste(programs);
  const { outcome, presses } = await press({ text: 'ls -l' });
  expect(outcome).toMatchObject({ method: 'xdotool-type', isTyped: true });
  expect(presses.at(-1)).toBe('xdotool windowactivate --sync 7 type --clearmodifiers --file -');
  expect(programs.inputs).toEqual(['ls -l']);
  for (const text of ['reboot\nnow', 'reboot\r', '\u0003']) {
    expect((await press({ text })).outcome).toBeInstanceOf(Error);
  }
});

// The same `press` must be used twice, since its `KeyTools` holds the memory of the hang. The
// first paste runs the helper once, the second finds no way left and runs nothing.
it('waits only once for a keyboard of the kernel that hangs', async () => {
  const press = aPaste(
    new FakePrograms({ 'linux-fast-paste': (args) => (args.includes('--uinput') ? hung : {}) }),
    {},
  );
  expect((await press()).presses).toEqual(['linux-fast-paste --uinput --shift-insert']);
  expect((await press()).presses).toEqual([]);
});

// Only the programs in the row are installed, and the keyboard is refused. The patterns that end
// in `$` also check that no further note or list of tools follows the advice.
it.each<[string, Partial<LinuxSessionInfo> | undefined, Answers, RegExp]>([
  ['X11', undefined, {}, /on X11\. Please install xdotool or paste manually with Ctrl\+V\.$/],
  ['GNOME after a refusal', { desktop: 'gnome' }, {}, /isn’t allowed to paste/],
  ['river', { desktop: 'wlroots' }, {}, /requires wtype \(recommended for your compositor\)/],
  ['another compositor', {}, {}, /failed on Wayland/],
  ['a stopped daemon', undefined, { ydotool: {} }, /\n\nNote: ydotool is installed but the ydotoold/],
  [
    'a failed tool',
    undefined,
    { xdotool: { code: 1, stderr: 'no' } },
    /\n\nAttempted tools: xdotool \(xdotool exited with code 1: no\)$/,
  ],
])('says what would help on %s', async (_, wayland, answers, expected) => {
  const keyboard = Object.assign(new FakeKeyboard(), { state: 'refused' });
  const { outcome } = await aPaste(new FakePrograms(answers), wayland, keyboard)();
  expect((outcome as Error).message).toMatch(expected);
});
