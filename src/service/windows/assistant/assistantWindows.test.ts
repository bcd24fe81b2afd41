import { expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { WINDOW_SIZES } from '../../../shared/windows/windowSizes.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { FakeShell, type FakeWindow, fakeDisplay } from '../testing/fakeShell.ts';
import { WindowManager } from '../windowManager.ts';
import { registerAssistantChannels } from './assistantChannels.ts';

/** The assistant's panel has opened for the first time, and the agent pill has loaded. */
async function openPanel(platform: Platform = 'linux') {
  const shell = new FakeShell([fakeDisplay('main', { x: 0, y: 0, width: 1920, height: 1040 })]);
  const { hub, callFrom, pushed } = fakeHub();
  const windows = new WindowManager({
    shell,
    userData: '',
    desktop: { platform, session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push: hub.push,
    translate: (key) => key,
    logger: silentLogger,
  });
  const presses = { sendToggleDictation: vi.fn(), sendCancelActiveDictation: vi.fn() };
  registerAssistantChannels(hub, { windows, presses });
  async function loaded(index: number): Promise<FakeWindow> {
    const window = await vi.waitUntil(
      () => shell.windows[index]?.listenerCount('loaded') && shell.windows[index],
    );
    window.finishLoading();
    await vi.waitUntil(() => window.visible);
    return window;
  }
  void windows.pill.createMainWindow();
  const pill = await loaded(0);
  callFrom(pill, 'setAssistantPanelOpen', true);
  const agentPill = await loaded(1);
  pushed.length = 0;
  return { shell, windows, pill, agentPill, presses, callFrom, pushed, loaded };
}

it('gives the panel the keys and an agent pill in the other corner, and takes both back at its close', async () => {
  const { shell, windows, pill, agentPill, callFrom } = await openPanel();
  const atRest = { x: 4, y: 1036 - WINDOW_SIZES.BASE.height, ...WINDOW_SIZES.BASE };
  expect([pill.focused, windows.agentPill.available, agentPill.getBounds()]).toEqual([true, true, atRest]);
  expect(await callFrom(agentPill, 'resizeAgentDictationPillToContent', 300)).toEqual({
    success: true,
    changed: true,
    bounds: { x: 4, y: 712, width: 466, height: 324 },
  });

  callFrom(pill, 'setAssistantPanelBusy', true);
  callFrom(pill, 'setAssistantPanelOpen', false);
  expect([pill.focused, agentPill.visible, windows.input.now.assistantPanelBusy]).toEqual([
    false,
    false,
    false,
  ]);
  callFrom(pill, 'setAssistantPanelOpen', true);
  expect([shell.windows.length, agentPill.visible, agentPill.getBounds()]).toEqual([2, true, atRest]);
});

it('leaves the keys to a user who types elsewhere', async () => {
  const { pill, callFrom } = await openPanel();
  callFrom(pill, 'setAssistantPanelOpen', false);
  callFrom(pill, 'setAssistantPanelOpen', true, false);
  expect([pill.visible, pill.focused]).toEqual([true, false]);
});

it('gives an answer the keys only while the user types nowhere else', async () => {
  const { pill, callFrom } = await openPanel();
  const isFocusedAfter = (isTypedElsewhere: boolean, answers: boolean) => {
    callFrom(pill, 'setAssistantPanelOpen', false);
    callFrom(pill, 'setAssistantPanelBusy', true);
    pill.isTypedElsewhere = isTypedElsewhere;
    callFrom(pill, 'setAssistantPanelOpen', true, true, answers);
    return pill.focused;
  };
  expect([isFocusedAfter(true, true), isFocusedAfter(false, true), isFocusedAfter(true, false)]).toEqual([
    false,
    true,
    true,
  ]);
});

it('never takes the focus on macOS, where the agent pill lets clicks through', async () => {
  const { pill, agentPill } = await openPanel('darwin');
  expect([pill.focused, agentPill.inputRegion]).toEqual([false, []]);
});

it('changes corners when the panel is dragged across the middle', async () => {
  const { pill, agentPill, pushed } = await openPanel();
  await pill.setBounds({ ...pill.getBounds(), x: 100 });
  expect(agentPill.getBounds().x).toBe(1916 - WINDOW_SIZES.BASE.width);
  expect(pushed).toContainEqual([
    'onAgentDictationPillStateChanged',
    { lifecycle: 'idle', interactive: true, horizontalDirection: 'right' },
  ]);
});

it.each([
  ['dictation', true],
  ['assistant', false],
  ['translation', false],
] as const)('shows and controls a recording for %s on the agent pill: %s', async (inputKind, isItsOwn) => {
  const { windows, pill, agentPill, presses, callFrom, pushed } = await openPanel();
  windows.input.change({ lifecycle: 'recording', inputKind });
  callFrom(pill, 'dictationAudioLevelChanged', 7);
  callFrom(pill, 'showAgentDictationFinalTranscript', 'Words');
  expect(pushed.slice(1).map(([, payload]) => payload)).toEqual(isItsOwn ? [1, 'Words'] : []);
  expect(callFrom(agentPill, 'toggleAgentPanelDictation')).toEqual({ success: isItsOwn });
  expect(callFrom(pill, 'toggleAgentPanelDictation')).toEqual({ success: false });
  expect(callFrom(agentPill, 'setAssistantPanelOpen', false)).toMatchObject({ success: false });
  expect(presses.sendToggleDictation).toHaveBeenCalledTimes(Number(isItsOwn));
});

it('makes an agent pill anew whose page has died', async () => {
  const { windows, agentPill, loaded } = await openPanel();
  agentPill.emit('page-gone', 'crashed', 1);
  expect([agentPill.destroyed, windows.agentPill.available]).toEqual([true, false]);
  windows.agentPill.showAgentDictationPill();
  windows.agentPill.showAgentDictationPill();
  await loaded(2);
  expect(windows.agentPill.available).toBe(true);
});
