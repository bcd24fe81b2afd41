import { expect, it } from 'vitest';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type Answers, aSession, FakePrograms, failed } from '../testing/fakePrograms.ts';
import { findPasteTarget } from './findPasteTarget.ts';

const xdotool = ([question, about]: readonly string[]) => {
  const answers: Record<string, string> = {
    getactivewindow: '7',
    getwindowclassname: 'XTerm',
    getwindowpid: '1',
  };
  return about === undefined || about === '7' ? { stdout: `${answers[question ?? '']}\n` } : failed;
};
const hyprctl = { stdout: '{"address":"0x5","class":"Kitty","pid":6}' };
const WINDOWS_ANSWER = 'TARGET 0x1A\r\nWINDOW_CLASS Notepad\r\nEXE_NAME notepad.exe\r\nIS_TERMINAL true\r\n';

it.each<[string, Platform, Answers, Partial<LinuxSessionInfo> | undefined, object | null]>([
  [
    'by our helper',
    'linux',
    { 'linux-fast-paste': { stdout: 'WINDOW 9\nCLASS Code\n' }, xdotool },
    undefined,
    { kind: 'x11-window', id: '9', windowClass: 'code' },
  ],
  [
    'by our helper, which knows a file dialog',
    'linux',
    { 'linux-fast-paste': { stdout: 'WINDOW 9\nCLASS Code\nFILE_DIALOG\n' } },
    undefined,
    { kind: 'x11-window', id: '9', windowClass: 'code', isFileDialog: true },
  ],
  ['by xdotool', 'linux', { xdotool }, undefined, { kind: 'x11-window', id: '7', windowClass: 'xterm' }],
  [
    'by the accessibility bus on Wayland, where X11 may be out of date',
    'linux',
    { 'linux-fast-paste': { stdout: 'TARGET ATSPI 42\n' }, xdotool },
    { xwaylandAvailable: true },
    { kind: 'atspi-pid', id: '42' },
  ],
  [
    'by the accessibility bus, which knows a file dialog',
    'linux',
    { 'linux-fast-paste': { stdout: 'TARGET ATSPI 42\nFILE_DIALOG\n' } },
    { desktop: 'gnome' },
    { kind: 'atspi-pid', id: '42', isFileDialog: true },
  ],
  [
    'by Hyprland',
    'linux',
    { hyprctl },
    { desktop: 'hyprland' },
    { kind: 'hyprland-window', id: '0x5', windowClass: 'kitty', pid: 6 },
  ],
  [
    'by sway',
    'linux',
    { swaymsg: { stdout: '{"nodes":[{"id":8,"focused":true,"pid":7,"app_id":"firefox"}]}' } },
    { desktop: 'sway' },
    { kind: 'sway-window', id: '8', windowClass: 'firefox', pid: 7 },
  ],
  [
    'by nobody on GNOME, though there is one',
    'linux',
    {
      'linux-fast-paste': ([question]) =>
        question === '--active-window' ? { stdout: 'WINDOW 9\n' } : failed,
    },
    { desktop: 'gnome' },
    { kind: 'unnamed', id: 'in front' },
  ],
  ['by nobody', 'linux', { hyprctl: { stdout: 'no JSON' } }, { desktop: 'hyprland' }, null],
  [
    'by the Windows helper',
    'win32',
    { 'windows-fast-paste.exe': { stdout: WINDOWS_ANSWER } },
    undefined,
    { kind: 'win-hwnd', id: '0x1A', windowClass: 'Notepad', exeName: 'notepad.exe', isTerminal: true },
  ],
  ['not at all on macOS', 'darwin', {}, undefined, null],
])('finds the window in front %s', async (_, platform, answers, wayland, expected) => {
  const needs = { platform, session: aSession(wayland), programs: new FakePrograms(answers) };
  expect(await findPasteTarget({ ...needs, logger: silentLogger })).toEqual(expected);
});
