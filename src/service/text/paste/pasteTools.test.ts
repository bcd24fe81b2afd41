import { expect, it } from 'vitest';
import type { PasteToolsResult } from '../../../shared/bridge/textInsertion.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type Answers, aSession, FakePrograms } from '../testing/fakePrograms.ts';
import { PasteTools } from './pasteTools.ts';
import { Ydotool } from './ydotool.ts';

function aReport(platform: Platform, answers: Answers, wayland?: Partial<LinuxSessionInfo>) {
  const programs = new FakePrograms(answers);
  const keys = { helper: programs.helper('helper') };
  const ydotool = new Ydotool(programs, {});
  return {
    programs,
    tools: new PasteTools({ platform, session: aSession(wayland), programs, keys, ydotool }),
  };
}

const knowsPortal = { helper: { stdout: 'xtest portal-keysym-v1\n' } };

it.each<[Platform, Answers, Partial<LinuxSessionInfo> | undefined, Partial<PasteToolsResult>]>([
  ['darwin', { helper: {} }, undefined, { method: 'cgevent', requiresPermission: true }],
  ['darwin', {}, undefined, { method: 'applescript', requiresPermission: true }],
  ['win32', {}, undefined, { method: 'powershell', terminalAware: false }],
  ['linux', { helper: {}, xdotool: {} }, undefined, { method: 'xtest', tools: ['xdotool'] }],
  ['linux', { xdotool: {}, ydotool: {} }, undefined, { method: 'xdotool', tools: ['xdotool'] }],
  ['linux', {}, undefined, { available: false, method: null, recommendedInstall: 'xdotool' }],
  ['linux', { wtype: {} }, { isWlroots: true }, { method: 'wtype', hasWtype: true, tools: ['wtype'] }],
  ['linux', {}, { isWlroots: true }, { available: false, recommendedInstall: 'wtype' }],
  [
    'linux',
    knowsPortal,
    { isGnome: true },
    { method: 'portal', requiresPermission: true, tools: ['portal'] },
  ],
  ['linux', { helper: {} }, { isGnome: true }, { available: false, method: null, requiresPermission: false }],
  ['linux', { helper: {} }, { isKde: true, xwaylandAvailable: true }, { method: 'uinput', hasUinput: false }],
])('reports how %s pastes with %j on %j', async (platform, answers, wayland, expected) => {
  expect(await aReport(platform, answers, wayland).tools.checkPasteTools()).toMatchObject({
    available: true,
    ...expected,
  });
});

it('asks the helper only once what it can do', async () => {
  const { tools, programs } = aReport('linux', knowsPortal, { isGnome: true });
  await tools.checkPasteTools();
  await tools.checkPasteTools();
  expect(programs.runs).toEqual(['helper --capabilities']);
});
