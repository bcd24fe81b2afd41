import { expect, it } from 'vitest';
import type { PasteToolsResult, TypingPermission } from '../../../shared/bridge/textInsertion.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Platform } from '../../../shared/platform.ts';
import { FakeKeyboard } from '../testing/fakeKeyboard.ts';
import { type Answers, aSession, FakePrograms } from '../testing/fakePrograms.ts';
import { PasteTools } from './pasteTools.ts';
import { Ydotool } from './ydotool.ts';

it.each<
  [Platform, Answers, Partial<LinuxSessionInfo> | undefined, Partial<PasteToolsResult>, TypingPermission?]
>([
  ['darwin', { helper: {} }, undefined, { method: 'cgevent', requiresPermission: true }],
  ['darwin', {}, undefined, { method: 'applescript', requiresPermission: true }],
  ['win32', {}, undefined, { method: 'powershell', terminalAware: false }],
  ['linux', { helper: {}, xdotool: {} }, undefined, { method: 'xtest', tools: ['xdotool'] }],
  ['linux', { xdotool: {}, ydotool: {} }, undefined, { method: 'xdotool', tools: ['xdotool'] }],
  ['linux', {}, undefined, { available: false, method: null, recommendedInstall: 'xdotool' }],
  ['linux', { wtype: {} }, { desktop: 'wlroots' }, { method: 'wtype', hasWtype: true, tools: ['wtype'] }],
  ['linux', {}, { desktop: 'wlroots' }, { available: false, recommendedInstall: 'wtype' }],
  [
    'linux',
    {},
    { desktop: 'gnome' },
    { method: 'portal', requiresPermission: true, tools: ['portal'] },
    'unasked',
  ],
  [
    'linux',
    { helper: {} },
    { desktop: 'gnome' },
    { available: false, method: null, requiresPermission: false },
  ],
  [
    'linux',
    { helper: {} },
    { desktop: 'kde', xwaylandAvailable: true },
    { method: 'uinput', hasUinput: false },
  ],
])(
  'reports how %s pastes with %j on %j',
  async (platform, answers, wayland, expected, state = 'unavailable') => {
    const programs = new FakePrograms(answers);
    const keyboard = Object.assign(new FakeKeyboard(), { state });
    const keys = { helper: programs.helper('helper') };
    const needs = { platform, session: aSession(wayland), programs, keys, keyboard };
    const tools = new PasteTools({ ...needs, ydotool: new Ydotool(programs, {}) });
    expect(await tools.checkPasteTools()).toMatchObject({ available: true, ...expected });
  },
);
