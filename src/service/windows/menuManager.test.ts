import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Platform } from '../../shared/platform.ts';
import type { MenuBarItem } from '../../shell/index.ts';
import { MenuManager } from './menuManager.ts';
import { FakeWindow } from './testing/fakeShell.ts';

const openSettings = vi.fn();
const openExternalUrl = vi.fn(async () => undefined);
let language = 'en';
let bar: readonly MenuBarItem[] = [];

beforeEach(() => vi.stubEnv('VITE_REPOSITORY_URL', 'https://code.example/orvane'));
afterEach(() => {
  vi.unstubAllEnvs();
  openSettings.mockReset();
});

let isMeetingRecorded = false;
const menusOf = (platform: Platform) =>
  new MenuManager({
    platform,
    isMeetingRecorded: () => isMeetingRecorded,
    openSettings,
    openExternalUrl,
    translate: (key) => `${language} ${key}`,
    ...(platform === 'darwin' && { setApplicationMenu: (menus) => (bar = menus) }),
  });

it('fills the bar of a Mac, first for the application and then for its window', () => {
  const menus = menusOf('darwin');
  menus.setupMainMenu();
  const [application] = bar;
  expect([bar.length, application?.items?.[0]]).toEqual([1, { standard: 'about' }]);
  const settings = application?.items?.[2];
  expect(settings).toMatchObject({ label: 'en menu.settings', accelerator: 'Command+,' });
  settings?.click?.();
  expect(openSettings).toHaveBeenCalledOnce();

  menus.setupControlPanelMenu(new FakeWindow(1, { path: '/' }));
  language = 'de';
  menus.refresh();
  expect(bar.map(({ label }) => label)).toEqual([
    'de menu.appLabel',
    'Edit',
    'View',
    'Window',
    'de menu.help',
  ]);
  bar.at(-1)?.items?.[0]?.click?.();
  expect(openExternalUrl.mock.calls).toEqual([['https://code.example/orvane#readme']]);
});

it('answers the keys of the menus where no window has a bar', () => {
  const window = new FakeWindow(1, { path: '/' });
  menusOf('linux').setupControlPanelMenu(window);
  for (const keys of ['Ctrl+,', 'F11']) window.emit('accelerator', keys);
  expect([openSettings.mock.calls.length, window.fullScreen]).toEqual([1, true]);
  window.setChrome({ fullscreenable: false });
  for (let press = 0; press < 2; press++) window.emit('accelerator', 'F11');
  expect(window.fullScreen).toBe(false);
});

it('magnifies the page as it was the last time, and from there on', () => {
  const window = new FakeWindow(1, { path: '/' });
  const setZoom = vi.spyOn(window, 'setZoom');
  const keep = vi.fn();
  menusOf('linux').setupControlPanelMenu(window, { last: 1.5, keep });
  for (const keys of ['Ctrl+=', 'Ctrl+0']) window.emit('accelerator', keys);
  expect(setZoom.mock.calls).toEqual([[1.5], [1.75], [1]]);
  expect(keep).toHaveBeenLastCalledWith(1);
});

it('loads no page again that records a meeting', () => {
  const window = new FakeWindow(1, { path: '/' });
  const reload = vi.spyOn(window, 'reload').mockResolvedValue();
  menusOf('linux').setupControlPanelMenu(window);
  for (isMeetingRecorded of [true, false]) window.emit('accelerator', 'Ctrl+R');
  expect(reload).toHaveBeenCalledOnce();
});
