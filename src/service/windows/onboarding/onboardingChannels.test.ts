import { beforeEach, expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { FakeShell, type FakeWindow, fakeDisplay } from '../testing/fakeShell.ts';
import { WindowManager } from '../windowManager.ts';
import { registerOnboardingChannels } from './onboardingChannels.ts';

const presses = { sendCancelDictation: vi.fn(), sendStopDictation: vi.fn() };
let hub: ReturnType<typeof fakeHub>;
let windows: WindowManager;
let pill: FakeWindow;
let panel: FakeWindow;

beforeEach(async () => {
  vi.clearAllMocks();
  hub = fakeHub();
  const shell = new FakeShell([fakeDisplay('main', { x: 0, y: 0, width: 1366, height: 728 })]);
  windows = new WindowManager({
    shell,
    userData: '/dev/null',
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push: hub.hub.push,
    translate: (key) => key,
    logger: silentLogger,
  });
  registerOnboardingChannels(hub.hub, { shell, windows, presses, logger: silentLogger });
  for (const open of [windows.pill.createMainWindow, () => windows.controlPanel.createControlPanelWindow()]) {
    const opened = open();
    const window = await vi.waitUntil(() => shell.windows.find(({ loading }) => loading), { interval: 1 });
    window.finishLoading();
    await opened;
  }
  [pill, panel] = shell.windows as [FakeWindow, FakeWindow];
});

const publish = () => hub.call('publishOnboardingDemoEvent', { kind: 'dictation', status: 'listening' });

it('keeps the pill away until the first run is over, and takes nothing but yes and no', () => {
  expect(hub.call('setOnboardingActive', 'yes')).toBe(false);
  windows.pill.showDictationPanel();
  expect([pill.visible, windows.input.now.onboardingActive]).toEqual([false, true]);
  hub.call('setOnboardingActive', false);
  expect([pill.visible, windows.input.now.onboardingActive]).toEqual([true, false]);
  pill.emit('document-start');
  expect([pill.visible, windows.input.now.onboardingActive]).toEqual([false, true]);

  windows.pill.setFloatingIconAutoHide(true);
  hub.call('setOnboardingActive', true);
  hub.call('setOnboardingActive', false);
  expect(pill.visible).toBe(false);
});

it('leaves hotkeys and a running dictation alone when a page has only loaded', () => {
  hub.call('setOnboardingActive', true);
  hub.call('setOnboardingActive', false);
  vi.clearAllMocks();
  panel.emit('document-start');
  for (const window of [pill, panel]) window.finishLoading();
  expect([windows.input.now.onboardingActive, pill.visible]).toEqual([false, true]);
  expect(presses.sendCancelDictation).not.toHaveBeenCalled();
});

it.each([
  ['its page says so', () => hub.call('endOnboardingDemo', 'a')],
  ['the first run is over', () => hub.call('setOnboardingActive', false)],
  ['its window hides', () => panel.hide()],
  ['its page crashes', () => panel.emit('page-gone', 'crashed', 1)],
  ['the page that records starts anew', () => pill.emit('document-start')],
])('relays a demo until %s', async (_why, end) => {
  expect(hub.call('beginOnboardingDemo', { id: 'a', kind: 'dictation' })).toBe(true);
  expect([publish(), windows.input.now.onboardingDemoKind, pill.visible]).toEqual([true, 'dictation', false]);
  await end();
  expect([publish(), windows.input.now.onboardingDemoKind]).toEqual([false, null]);
});

it('transcribes the demo that its page stops', () => {
  hub.call('beginOnboardingDemo', { id: 'a', kind: 'dictation' });
  expect(hub.call('stopOnboardingDemo', 'a')).toBe(true);
  expect(presses.sendStopDictation).toHaveBeenCalledOnce();
  expect(publish()).toBe(true);
});

it('gives the first run its frames and the window its own again', async () => {
  const own = panel.getBounds();
  const mode = (name: string) => hub.call('setOnboardingWindowMode', name);
  panel.maximize();
  expect(await mode('expanded')).toBe(true);
  expect(panel).toMatchObject({ maximized: false, visible: true });
  expect(panel.getBounds()).toEqual({ x: 183, y: 0, width: 1000, height: 728 });
  await mode('compact');
  expect(panel.getBounds()).toMatchObject({ width: 480, height: 624 });
  const byHand = { x: 10, y: 10, width: 500, height: 650 };
  await panel.setBounds(byHand);
  await mode('compact');
  expect(panel.getBounds()).toEqual(byHand);
  await mode('restore');
  expect(panel.getBounds()).toEqual(own);
  expect(await mode('toString')).toBe(false);
});
