import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { lentText } from '../testing/fakeClipboard.ts';
import { type Answers, aSession, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { DesktopPortal } from './desktopPortal.ts';
import { LinuxPaste } from './linuxPaste.ts';
import { Ydotool } from './ydotool.ts';

let cache: string;
beforeEach(() => {
  cache = mkdtempSync(join(tmpdir(), 'orvane-paste-test-'));
});
afterEach(() => rmSync(cache, { recursive: true, force: true }));

const window = (name: string) => `WINDOW 7\nCLASS ${name}\n`;
/** Our own helper finds a window of this class in front and fails to press any key. */
const helper =
  (name: string, press = failed) =>
  (args: readonly string[]) =>
    args.includes('--active-window') ? { stdout: window(name) } : press;
const everything = {
  'linux-fast-paste': helper('Editor'),
  xdotool: failed,
  ydotool: (args: readonly string[]) => (args[0] === 'help' ? { stdout: 'bakers' } : failed),
  wtype: failed,
  hyprctl: (args: readonly string[]) => (args[0] === 'activewindow' ? { stdout: '{}' } : failed),
  pidof: {},
};

function aPaste(programs: FakePrograms, wayland?: Partial<LinuxSessionInfo>) {
  const keys = new LinuxPaste({
    session: aSession(wayland),
    programs,
    ydotool: new Ydotool(programs, {}),
    portal: new DesktopPortal({ programs, logger: silentLogger, environment: { XDG_CACHE_HOME: cache } }),
    logger: silentLogger,
  });
  const press = async (text = 'hello') => {
    programs.runs.length = 0;
    const outcome = await keys.press({ text, ...lentText }).catch((error: Error) => error);
    const looks = /--active-window|help|pidof|activewindow -j|kdotool|qdbus/;
    return { outcome, presses: programs.runs.filter((run) => !looks.test(run)) };
  };
  return press;
}

it.each<[string, Partial<LinuxSessionInfo> | undefined, string[]]>([
  [
    'X11',
    undefined,
    [
      'linux-fast-paste --window 7',
      'xdotool windowactivate --sync 7 key ctrl+v',
      'ydotool key 29:1 47:1 47:0 29:0',
    ],
  ],
  [
    'GNOME',
    { isGnome: true, xwaylandAvailable: true },
    [
      'ydotool key 42:1 110:1 110:0 42:0',
      'linux-fast-paste --uinput --shift-insert',
      'linux-fast-paste --portal',
      'linux-fast-paste --window 7',
      'xdotool windowactivate --sync 7 key ctrl+v',
    ],
  ],
  [
    'KDE',
    { isKde: true, xwaylandAvailable: true },
    [
      'linux-fast-paste --portal',
      'linux-fast-paste --uinput --shift-insert',
      'linux-fast-paste --window 7',
      'ydotool key 42:1 110:1 110:0 42:0',
      'xdotool windowactivate --sync 7 key ctrl+v',
    ],
  ],
  [
    'Hyprland, where nothing is known of the window in front',
    { isHyprland: true, isWlroots: true },
    [
      'wtype -M shift -k Insert -m shift',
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

it('stops at the first way that works', async () => {
  const programs = new FakePrograms({ ...everything, xdotool: {} });
  const { outcome, presses } = await aPaste(programs)();
  expect(outcome).toEqual({ method: 'xdotool', restoreAfterMs: 800 });
  expect(presses).toHaveLength(2);
});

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

it('types into a terminal that cannot be made to paste, but never a line break', async () => {
  const xdotool = (args: readonly string[]) => (args.includes('type') ? {} : failed);
  const programs = new FakePrograms({ 'linux-fast-paste': helper('XTerm'), xdotool });
  const press = aPaste(programs);
  const { outcome, presses } = await press('ls -l');
  expect(outcome).toMatchObject({ method: 'xdotool-type' });
  expect(presses.at(-1)).toBe('xdotool windowactivate --sync 7 type --clearmodifiers --file -');
  expect(programs.inputs).toEqual(['ls -l']);
  for (const text of ['reboot\nnow', 'reboot\r', '\u0003']) {
    expect((await press(text)).outcome).toBeInstanceOf(Error);
  }
});

it('waits only once for a way that hangs', async () => {
  const programs = new FakePrograms({ 'linux-fast-paste': helper('Editor', hung) });
  const press = aPaste(programs, { isKde: true, xwaylandAvailable: true });
  expect((await press()).presses).toEqual([
    'linux-fast-paste --portal',
    'linux-fast-paste --uinput --shift-insert',
    'linux-fast-paste --window 7',
  ]);
  expect((await press()).presses).toEqual([]);
});

it('asks the portal first once the user has agreed, and keeps that for the next start', async () => {
  const answer = (args: readonly string[]) =>
    args.includes('--portal') ? { stdout: 'token-2\n' } : helper('Editor')(args);
  const programs = new FakePrograms({ 'linux-fast-paste': answer });
  const gnome = { isGnome: true, xwaylandAvailable: true };
  expect((await aPaste(programs, gnome)()).presses.at(-1)).toBe('linux-fast-paste --portal');
  expect((await aPaste(programs, gnome)()).presses).toEqual([
    'linux-fast-paste --portal --restore-token token-2',
  ]);
});

it('gives a user who has taken his consent back the time to answer, at the next start', async () => {
  const portal = { stdout: 'old-token\n' };
  const answer = (args: readonly string[]) => (args.includes('--portal') ? portal : helper('Editor')(args));
  const programs = new FakePrograms({ 'linux-fast-paste': answer });
  const start = () => aPaste(programs, { isKde: true, xwaylandAvailable: true });
  await start()();
  Object.assign(portal, hung);
  expect((await start()()).presses[0]).toBe('linux-fast-paste --portal --restore-token old-token');
  expect((await start()()).presses[0]).toBe('linux-fast-paste --portal');
});

it.each<[string, Partial<LinuxSessionInfo> | undefined, Answers, RegExp]>([
  ['X11', undefined, {}, /on X11\. Please install xdotool or paste manually with Ctrl\+V\.$/],
  ['GNOME without XWayland', { isGnome: true }, {}, /requires xdotool \(with XWayland\) or ydotool/],
  ['KDE', { isKde: true, xwaylandAvailable: true }, {}, /requires xdotool \(recommended\) or ydotool/],
  ['Sway', { isWlroots: true }, {}, /requires wtype \(recommended for your compositor\)/],
  ['another compositor', {}, {}, /failed on Wayland/],
  ['a stopped daemon', { isKde: true }, { ydotool: {} }, /\n\nNote: ydotool is installed but the ydotoold/],
  [
    'a failed tool',
    undefined,
    { xdotool: { code: 1, stderr: 'no' } },
    /\n\nAttempted tools: xdotool \(xdotool exited with code 1: no\)$/,
  ],
])('says what would help on %s', async (_, wayland, answers, expected) => {
  const { outcome } = await aPaste(new FakePrograms(answers), wayland)();
  expect((outcome as Error).message).toMatch(expected);
});
