import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { START_SETTINGS } from '../../shared/config/startSettings.ts';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { silentLogger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { FakeShell } from './testing/fakeShell.ts';
import { registerWindowChannels } from './windowChannels.ts';
import { WindowManager } from './windowManager.ts';

async function openPill() {
  const shell = new FakeShell();
  const { hub, callFrom } = fakeHub();
  const windows = new WindowManager({
    shell,
    userData: '',
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push: hub.push,
    translate: (key) => key,
    logger: silentLogger,
  });
  const stored = { ...START_SETTINGS };
  const settings = {
    getFloatingIconAutoHide: () => stored.floatingIconAutoHide,
    saveFloatingIconAutoHide: (on: boolean) => Object.assign(stored, { floatingIconAutoHide: on }),
    getPanelStartPosition: () => stored.panelStartPosition,
    savePanelStartPosition: (position: string) => Object.assign(stored, { panelStartPosition: position }),
    getStartMinimized: () => stored.startMinimized,
    saveStartMinimized: (on: boolean) => Object.assign(stored, { startMinimized: on }),
  };
  registerWindowChannels(hub, { windows, settings, logger: silentLogger });
  void windows.pill.createMainWindow();
  const pill = await vi.waitUntil(() => windows.pill.window);
  return { callFrom, windows, pill, other: await shell.open({ path: '/' }) };
}

it('takes reports about the dictation from the page of the pill only', async () => {
  const { callFrom, windows, pill, other } = await openPill();
  const idle = windows.input.now;
  callFrom(other, 'dictationLifecycleStateChanged', 'recording', 'dictation');
  expect(windows.input.now).toEqual(idle);
  callFrom(pill, 'dictationLifecycleStateChanged', 'recording', 'assistant');
  expect(windows.input.now).toEqual({ ...idle, lifecycle: 'recording', inputKind: 'assistant' });
  callFrom(pill, 'dictationLifecycleStateChanged', 'paused', 'meeting');
  expect(windows.input.now).toEqual(idle);

  expect(callFrom(other, 'setMainWindowInputRegion', null)).toBeNull();
  expect(callFrom(pill, 'setMainWindowInputRegion', null)).toBe(false);
});

it('leaves a pill where it stands until another place is chosen', async () => {
  const { callFrom, pill, other } = await openPill();
  const place = () => pill.getBounds().x;
  const tell = async (position: string) => {
    callFrom(other, 'notifyPanelStartPositionChanged', position);
    await nextTurn();
    return place();
  };
  await pill.setBounds({ ...pill.getBounds(), x: 77 });
  expect(await tell('bottom-right')).toBe(77);
  const centre = await tell('center');
  expect(centre).not.toBe(77);
  expect(await tell('bottom-right')).toBeGreaterThan(centre);
});

it('takes the notice of a meeting back once its user is in the control panel', async () => {
  const { windows, pill } = await openPill();
  const tell = vi.spyOn(windows.meetingNotices, 'tell').mockResolvedValue(null);
  void windows.controlPanel.createControlPanelWindow();
  const panel = await vi.waitUntil(() => windows.controlPanel.window);
  pill.focus();
  expect(tell.mock.calls).toEqual([]);
  panel.focus();
  expect(tell.mock.calls).toEqual([[null]]);
});
