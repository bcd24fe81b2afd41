import { expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Platform } from '../../shared/platform.ts';
import { FakeWindow } from './testing/fakeShell.ts';
import { resolveStackingLevel, setupAlwaysOnTop } from './windowConfig.ts';

it('lets only macOS choose how far above others a window stands', () => {
  const level = (platform: Platform) => resolveStackingLevel({ platform }, 'floating');
  expect([level('darwin'), level('win32'), level('linux')]).toEqual([
    'floating',
    'pop-up-menu',
    'screen-saver',
  ]);
});

it('keeps a window of a Mac above the others, on every workspace, without asking for that twice', () => {
  const desktop = { platform: 'darwin', session: getLinuxSessionInfo({}) } as const;
  const window = new FakeWindow(1, { path: '/' });
  const setAllWorkspaces = vi.spyOn(window, 'setAllWorkspaces');
  for (let time = 0; time < 2; time++) setupAlwaysOnTop(window, desktop, 'screen-saver');
  expect(window).toMatchObject({ level: 'screen-saver', onAllWorkspaces: true });
  expect([window.chrome.fullscreenable, setAllWorkspaces.mock.calls]).toEqual([false, [[true]]]);
});
