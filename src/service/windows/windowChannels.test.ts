import { expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { silentLogger } from '../../shared/logger.ts';
import { fakeHub } from '../core/hub/testing/fakeHub.ts';
import { FakeShell } from './testing/fakeShell.ts';
import { registerWindowChannels } from './windowChannels.ts';
import { WindowManager } from './windowManager.ts';

it('takes reports about the dictation from the page of the pill only', async () => {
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
  const save = () => undefined;
  const settings = {
    saveFloatingIconAutoHide: save,
    savePanelStartPosition: save,
    saveStartMinimized: save,
  };
  registerWindowChannels(hub, { windows, settings, logger: silentLogger });
  void windows.pill.createMainWindow();
  const pill = await vi.waitUntil(() => windows.pill.window);
  const other = await shell.open({ path: '/' });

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
