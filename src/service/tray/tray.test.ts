/*
 * These tests drive `TrayManager` through fakes of the shell and the tray, with a real
 * `WindowManager` between them. `start` builds a fresh set, opens the pill window and creates the
 * tray, leaving the parts in module variables that the next `start` overwrites. A test then
 * changes a window, the input state or the language, and reads the outcome from the labels of the
 * last menu. Entries that lead out of the tray only leave a word in `asked`.
 */
import { EventEmitter } from 'node:events';
import { expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { silentLogger } from '../../shared/logger.ts';
import type { MenuItem, Tray, TrayImage } from '../../shell/index.ts';
import { translate } from '../core/i18nMain.ts';
import { FakeShell, type FakeWindow, PushLog } from '../windows/testing/fakeShell.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { type Build, resolveTrayIdentity } from './trayIdentity.ts';
import { TrayManager, type TrayManagerNeeds } from './trayManager.ts';

/**
 * Keeps just the last menu and tooltip it was given. As an emitter it lets a test play the user's
 * click with `emit('click')`.
 */
class FakeTray extends EventEmitter<{ click: [] }> implements Tray {
  menu: MenuItem[] = [];
  toolTip = '';
  isShown = true;
  setMenu(items: MenuItem[]): void {
    this.menu = items;
  }
  setToolTip(text: string): void {
    this.toolTip = text;
  }
  close = () => undefined;

  /**
   * Separators carry no label, so they show up as '-' and keep their position in the list.
   */
  get labels(): string[] {
    return this.menu.map(({ label = '-' }) => label);
  }
  /**
   * Throws for a label that is absent or cannot be clicked, so a test cannot pass by choosing an
   * outdated entry.
   */
  choose(text: string): void {
    const item = this.menu.find(({ label }) => label === text);
    if (!item?.click) throw new Error(`No "${text}" among ${this.labels.join(', ')}`);
    item.click();
  }
}

let shell: FakeShell;
let windows: WindowManager;
let tray: FakeTray;
/**
 * `start` does not clear this: it holds the image of the last tray that the default fake shell
 * created.
 */
let icon: TrayImage | undefined;
let asked: string[];

/**
 * `needs` is spread last, so a test can replace any default, even the shell.
 */
async function start(needs: Partial<TrayManagerNeeds> = {}): Promise<TrayManager> {
  shell = new FakeShell();
  tray = new FakeTray();
  asked = [];
  windows = new WindowManager({
    shell,
    userData: '/nonexistent',
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push: new PushLog(),
    translate,
    logger: silentLogger,
  });
  const ask = (what: string) => () => void asked.push(what);
  // Built before the pill opens, because its constructor subscribes to the shell's 'opened' event
  // and follows only windows that open afterwards.
  const manager = new TrayManager({
    platform: 'linux',
    shell: Object.assign(shell, {
      createTray: async (image: TrayImage) => {
        icon = image;
        return tray;
      },
    }),
    windows,
    presses: {
      sendStartDictation: ask('start'),
      sendStopDictation: ask('stop'),
      sendOpenAssistantPanel: ask('assistant'),
      startManualMeeting: async () => ask('meeting')(),
    },
    translate,
    logger: silentLogger,
    quit: ask('quit'),
    ...needs,
  });
  // The pill takes index 0 of the shell's windows, which is why the control panel is later found
  // at index 1.
  const pill = windows.pill.createMainWindow();
  (await openedWindow(0)).finishLoading();
  await pill;
  await manager.createTray();
  return manager;
}

/**
 * Lets the event loop turn until the window exists. If none opens, only the test's time limit ends
 * the wait.
 */
async function openedWindow(index: number): Promise<FakeWindow> {
  while (!shell.windows[index]) await new Promise(setImmediate);
  return shell.windows[index];
}

it('offers everything that the application does, and each entry does it', async () => {
  await start();
  expect(tray.labels).toEqual([
    'Start listening',
    'Ask assistant',
    'Start meeting recording',
    '-',
    'Hide Dictation Panel',
    'Open Control Panel',
    '-',
    'Quit Orvane',
  ]);
  // The two panel entries are left out, since they act on windows and add nothing to `asked`.
  for (const label of ['Start listening', 'Ask assistant', 'Start meeting recording', 'Quit Orvane']) {
    tray.choose(label);
  }
  expect(asked).toEqual(['start', 'assistant', 'meeting', 'quit']);
});

it('leads back to a meeting that is being recorded', async () => {
  const manager = await start();
  // Looks the label up anew each time, because every update replaces the menu array.
  const meeting = () => tray.labels[2];
  manager.setMeetingRecorded(true);
  expect(meeting()).toBe('Return to recording');
  manager.setMeetingRecorded(false);
  expect(meeting()).toBe('Start meeting recording');
});

it.each([
  ['preparing', 'Start listening', 'start'],
  ['recording', 'Stop listening', 'stop'],
  ['processing', 'Start listening', 'start'],
  ['idle', 'Start listening', 'start'],
] as const)('follows a dictation that is %s', async (lifecycle, label, request) => {
  await start();
  // Recording comes first so that the label has to change back: for 'idle' it goes from 'Stop
  // listening' to 'Start listening', not merely stays as it began.
  windows.input.change({ lifecycle: 'recording' });
  windows.input.change({ lifecycle });
  expect(tray.labels[0]).toBe(label);
  tray.choose(label);
  expect(asked).toEqual([request]);
});

it('opens, hides and brings back the control panel with a click', async () => {
  await start();
  tray.emit('click');
  const panel = await openedWindow(1);
  panel.finishLoading();
  await windows.controlPanel.setOnboardingWindowMode('restore');
  expect(tray.labels).toContain('Hide Control Panel');
  // A minimized window counts as hidden, so the entry offers to open it again.
  panel.minimize();
  expect(tray.labels).toContain('Open Control Panel');
  tray.choose('Open Control Panel');
  expect(panel).toMatchObject({ visible: true, minimized: false, focused: true });
  // On another workspace the panel is still visible, and a plain toggle would hide it. Focus is
  // cleared first, so that regaining it proves what the click did.
  panel.isElsewhere = true;
  panel.focused = false;
  tray.emit('click');
  // The click handler is asynchronous and `emit` does not wait for it, hence the polling.
  await expect.poll(() => panel.focused).toBe(true);
  panel.isElsewhere = false;
  tray.emit('click');
  await expect.poll(() => panel.visible).toBe(false);
  expect(tray.labels).toContain('Open Control Panel');
  // The pill and one panel: reopening used the same window.
  expect(shell.windows).toHaveLength(2);
});

it('takes up a new language of the interface', async () => {
  let language = 'de';
  const manager = await start({ translate: (key) => `${language} ${key}` });
  language = 'fr';
  // The manager is not told of a new language, so the menu keeps its old texts until this call.
  manager.updateTrayMenu();
  expect([tray.toolTip, tray.labels.at(-1)]).toEqual(['fr tray.tooltip', 'fr tray.quit']);
});

it('shows a plain dot when its icon is lost, and does without a tray where there is none', async () => {
  await start();
  const own = icon?.data;
  await start({ findIcon: () => '/nonexistent' });
  expect(icon?.data.length).toBeGreaterThan(100);
  expect(icon?.data).not.toEqual(own);
  // This shell answers null, so the new `FakeTray` is never handed out and its menu stays empty.
  const manager = await start({ shell: Object.assign(new FakeShell(), { createTray: async () => null }) });
  manager.updateTrayMenu();
  expect(tray.menu).toEqual([]);
});

it('has the form of icon that each platform shows best, on a Mac beside the system’s own', async () => {
  const registerDefault = vi.fn();
  await start({ platform: 'darwin', registerDefault });
  expect(icon).toMatchObject({ isTemplate: true, path: expect.stringMatching(/iconTemplate\.png$/) });
  expect(registerDefault.mock.calls).toEqual([
    [expect.stringMatching(/^NSStatusItem Preferred Position /), 0],
  ]);
  // Without `registerDefault` the manager skips that step.
  await start({ platform: 'win32' });
  expect(icon).toMatchObject({ isTemplate: false, path: expect.stringMatching(/icon\.ico$/) });
});

// The macOS row passes with a staging channel and no signing, as the platform alone decides there.
// Each refused Windows row breaks just one of the conditions.
it.each<[string, Build, boolean]>([
  ['macOS', { platform: 'darwin', channel: 'staging', windowsTrayIdentity: false }, true],
  ['a signed Windows release', { platform: 'win32', channel: 'production', windowsTrayIdentity: true }, true],
  ['an unsigned one', { platform: 'win32', channel: 'production', windowsTrayIdentity: false }, false],
  ['a staging build', { platform: 'win32', channel: 'staging', windowsTrayIdentity: true }, false],
  ['Linux', { platform: 'linux', channel: 'production', windowsTrayIdentity: true }, false],
])('has an identity where the system keeps the place of icons: %s', (_name, build, kept) => {
  expect(Boolean(resolveTrayIdentity(build))).toBe(kept);
});
