import { expect, it, vi } from 'vitest';
import { silentLogger } from '../../shared/logger.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../main/hub.ts';
import { FakeShell, PushLog } from './fakeShell.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { registerWindowChannels } from './windowChannels.ts';
import { WindowManager } from './windowManager.ts';

type Handler = (from: ShellWindow, ...values: unknown[]) => unknown;

it('takes reports about the dictation from the page of the pill only', async () => {
  const shell = new FakeShell();
  const push = new PushLog();
  const windows = new WindowManager({
    shell,
    userData: '',
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push,
    translate: (key) => key,
    logger: silentLogger,
  });
  const handlers: Record<string, Handler> = {};
  const hub: Hub = { push, handle: (_table, added) => void Object.assign(handlers, added) };
  const save = () => undefined;
  const settings = {
    saveFloatingIconAutoHide: save,
    savePanelStartPosition: save,
    saveStartMinimized: save,
  };
  registerWindowChannels(hub, { windows, settings });
  void windows.pill.createMainWindow();
  const pill = await vi.waitUntil(() => windows.pill.window);
  const other = await shell.open({ path: '/' });

  const idle = windows.input.now;
  handlers.dictationLifecycleStateChanged?.(other, 'recording', 'dictation');
  expect(windows.input.now).toEqual(idle);
  handlers.dictationLifecycleStateChanged?.(pill, 'recording', 'assistant');
  expect(windows.input.now).toEqual({ ...idle, lifecycle: 'recording', inputKind: 'assistant' });
  handlers.dictationLifecycleStateChanged?.(pill, 'paused', 'meeting');
  expect(windows.input.now).toEqual(idle);

  expect(handlers.setMainWindowInputRegion?.(other, null)).toBeNull();
  expect(handlers.setMainWindowInputRegion?.(pill, null)).toBe(false);
});
