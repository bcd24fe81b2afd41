/*
 * Drives the real control panel window against a fake shell, and checks it by the fake window's
 * state, the messages pushed to the page and the calls to mocks. Each test goes through `start`,
 * which builds the panel, opens its window and finishes the page load. Starting twice within a
 * test plays a restart: the shell is new, but the user data folder stays, so whatever carries over
 * has gone through the saved file. The expected rectangles follow from one work area of 1920 by
 * 1040.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { getLinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Rect } from '../../../shell/index.ts';
import { FakeShell, type FakeWindow, fakeDisplay, PushLog } from '../testing/fakeShell.ts';
import { ControlPanelWindow, type ControlPanelWindowNeeds } from './controlPanelWindow.ts';
import { clampedBounds, restoredBounds } from './savedBounds.ts';

const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const workArea = rect(0, 0, 1920, 1040);

let userData: string;
let shell: FakeShell;
let push: PushLog;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-panel-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

/** The application as it starts once more with the same user data. */
async function start(
  needs: Partial<ControlPanelWindowNeeds> = {},
  open = (panel: ControlPanelWindow) => panel.createControlPanelWindow(),
): Promise<{ panel: ControlPanelWindow; window: FakeWindow }> {
  // Replaced on every start, so after a restart `shell` and `push` show only the newest run.
  shell = new FakeShell([fakeDisplay('main', workArea)]);
  push = new PushLog();
  const panel = new ControlPanelWindow({
    shell,
    userData,
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    // Any address with "broken" in it stands for a browser that cannot be opened.
    openExternalUrl: (url) =>
      url.includes('broken') ? Promise.reject(new Error('No browser')) : shell.openExternal(url),
    loadFailureDialog: { showLoadFailureDialog: () => undefined },
    menus: { setupControlPanelMenu: () => undefined },
    push,
    // Texts come out as their keys, so the tests do not depend on a language.
    translate: (key) => key,
    logger: silentLogger,
    ...needs,
  });
  // Not awaited yet: opening settles only with the page's load, which `finishLoading` brings about
  // below. Awaiting here would wait for ever.
  const created = open(panel);
  // The saved bounds are read from disk before the window opens, so it is not there at once.
  const window = await vi.waitUntil(() => shell.windows[0], { interval: 1 });
  window.finishLoading();
  await created;
  return { panel, window };
}

it('opens in the middle, and the next time where, how large and how magnified the user left it', async () => {
  const setupControlPanelMenu = vi.fn<ControlPanelWindowNeeds['menus']['setupControlPanelMenu']>();
  const first = await start({ menus: { setupControlPanelMenu } });
  // The second argument is the zoom's memory: `keep` stores a new value, `last` is the one to
  // begin with.
  setupControlPanelMenu.mock.lastCall?.[1]?.keep(1.5);
  // Centred: (1920 - 1200) / 2 = 360 and (1040 - 800) / 2 = 120.
  expect(first.window.getBounds()).toEqual(rect(360, 120, 1200, 800));
  await first.window.setBounds(rect(40, 50, 900, 700));
  first.window.maximize();
  // Saves at once and waits for the write, so the test need not sit out the delay that follows a
  // move or a resize.
  await first.panel.stop();

  const { window } = await start({ menus: { setupControlPanelMenu } });
  expect(setupControlPanelMenu.mock.lastCall?.[1]?.last).toBe(1.5);
  // The file holds the normal bounds beside the maximized flag, so maximizing has not overwritten
  // the user's size.
  expect(window.getBounds()).toEqual(rect(40, 50, 900, 700));
  expect(window.maximized).toBe(true);
});

it('waits until its page has chosen a frame, but not for ever', async () => {
  // Before the start, because the timer that shows the window at last is set while it is being
  // created.
  vi.useFakeTimers();
  const { window } = await start();
  expect(window.visible).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(window.visible).toBe(true);
  vi.useRealTimers();
});

it('takes no focus when it opens unasked, also where a slow page chooses its frame late, but when it is asked for', async () => {
  vi.useFakeTimers();
  const { panel, window } = await start({}, (one) => one.openUnfocused());
  // The late show comes first, then the page's choice of a frame. Neither may take the focus; only
  // the explicit request below turns that back on.
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await panel.setOnboardingWindowMode('restore');
  expect(window).toMatchObject({ visible: true, focused: false });
  await panel.createControlPanelWindow();
  expect(window.focused).toBe(true);
});

it('hides when it is closed, comes back when it is asked for, and closes when the application ends', async () => {
  const { panel, window } = await start();
  // The close request is refused and the window hidden, since without an `isInTray` a tray is
  // taken for granted.
  window.close();
  expect(window).toMatchObject({ destroyed: false, visible: false });
  await panel.openSettings('agentMode');
  expect(shell.windows).toEqual([window]);
  expect(window).toMatchObject({ visible: true, focused: true });
  // They open before it is seen
  expect(push.sent).toEqual([
    ['onControlPanelVisibilityChanged', false],
    ['onShowSettings'],
    ['onControlPanelVisibilityChanged', true],
  ]);
  // Taking the pending section empties it, so a page that asks twice does not open the settings
  // twice.
  expect([panel.consumePendingSettings(), panel.consumePendingSettings()]).toEqual([
    { section: 'agentMode' },
    null,
  ]);
  // A crashed window is shown first and then reloaded, rather than replaced by a new one.
  window.crashed = true;
  await panel.createControlPanelWindow();
  expect(window.crashed).toBe(false);
  // From here on a close request is no longer refused, and `closed` clears the panel's reference.
  await panel.stop();
  window.close();
  expect(window.destroyed).toBe(true);
  expect(panel.window).toBeNull();
});

it.each([
  ['is minimised', {}, { visible: true, minimized: true }],
  ['hides on a desktop without minimised windows', { SWAYSOCK: '/s' }, { visible: false, minimized: false }],
])('closed where no tray leads back to it, it %s', async (_how, session, state) => {
  const environment = { XDG_SESSION_TYPE: 'wayland', ...session };
  const desktop = { platform: 'linux', session: getLinuxSessionInfo(environment) } as const;
  const { panel, window } = await start({ desktop, isInTray: () => false });
  // `start` leaves the window hidden, so it has to be shown before closing it can tell minimised
  // from hidden.
  await panel.createControlPanelWindow();
  window.close();
  // Minimising follows 250 ms after the refused close, hence the wait. Hiding happens at once.
  await vi.waitFor(() => expect(window).toMatchObject({ destroyed: false, ...state }));
});

it('stands beside a meeting and goes back to the size from before, which stays the saved one', async () => {
  const { panel, window } = await start();
  const own = window.getBounds();
  await panel.snapControlPanelToMeetingMode();
  // The second call must not take the docked bounds for the ones to return to.
  await panel.snapControlPanelToMeetingMode();
  // A third of 1920 is 640, so the window begins at 1920 - 640 = 1280 and has the full height.
  expect(window.getBounds()).toEqual(rect(1280, 0, 640, 1040));
  await panel.restoreControlPanelFromMeetingMode();
  expect(window.getBounds()).toEqual(own);
  await panel.snapControlPanelToMeetingMode();
  // Nothing is written while a frame is borrowed, so the docked column never becomes the saved
  // size.
  await panel.stop();
  expect((await start()).window.getBounds()).toEqual(own);
});

it('opens links in the browser, and says so when that fails', async () => {
  const { window } = await start();
  // Web links open from both events, `mailto:` only from a new window. The file and the share
  // reach neither the browser nor a dialog.
  window.emit('navigate', 'https://a.example/');
  window.emit('navigate', 'file:///etc/passwd');
  window.emit('new-window', 'mailto:a@b.example');
  window.emit('new-window', 'smb://server/share');
  window.emit('new-window', 'https://broken.example/');
  await vi.waitUntil(() => shell.boxes.length > 0);
  expect(shell.links).toEqual(['https://a.example/', 'mailto:a@b.example']);
  expect(shell.boxes).toEqual([
    { kind: 'error', title: 'dialog.openLink.title', message: 'dialog.openLink.message' },
  ]);
});

it('has its icon in the Dock of a Mac only while it is open', async () => {
  const setDockIcon = vi.fn();
  const desktop = { platform: 'darwin', session: getLinuxSessionInfo({}) } as const;
  const { panel, window } = await start({ desktop, setDockIcon });
  await panel.setOnboardingWindowMode('restore');
  window.close();
  // The constructor hides the icon, the page's choice of a frame shows it, and closing to the tray
  // hides it again.
  expect(setDockIcon.mock.calls).toEqual([[false], [true], [false]]);
});

describe('saved bounds', () => {
  const displays = [workArea, rect(1920, 0, 1280, 1000)];

  // The first has 780 of its 900 pixels on the second display and moves wholly onto it. The next
  // has 100 on each, where the first display wins and pulls it back to 1920 - 200 = 1720. The last
  // ends at -600 and touches neither.
  it.each([
    ['most of them on the second display', rect(1800, 100, 900, 700), rect(1920, 100, 900, 700)],
    ['equally on both', rect(1820, 0, 200, 500), rect(1720, 0, 200, 500)],
    ['on a display that is gone', rect(-1500, 0, 900, 700), null],
  ])('%s', (_name, saved, restored) => {
    expect(restoredBounds(saved, displays)).toEqual(restored);
  });

  it('shrink to a smaller display', () => {
    // The width is cut to 1920, which leaves only 0 for x. The height fits, so y just moves up to
    // 1040 - 700 = 340.
    expect(clampedBounds(rect(500, 500, 2500, 700), workArea)).toEqual(rect(0, 340, 1920, 700));
  });
});

it('keeps the newest note that is to be shown for the page, which hears of it once it has loaded', async () => {
  const { panel, window } = await start();
  // While this is set, signals to the page are held back until `loaded`.
  window.loading = true;
  for (const noteId of [1, 2]) await panel.queueNoteNavigation({ noteId, folderId: null });
  expect(push.sent).not.toContainEqual(['onNoteNavigationPending']);
  window.finishLoading();
  expect(push.sent).toContainEqual(['onNoteNavigationPending']);
  const taken = [panel.consumePendingNoteNavigation(), panel.consumePendingNoteNavigation()];
  expect(taken).toEqual([{ noteId: 2, folderId: null }, null]);
});

it('has the frames of the first run in between, and then all that it was before', async () => {
  const { panel, window } = await start();
  // Taken before maximizing, because the normal bounds are what the first run's frame remembers.
  const [bounds, chrome] = [window.getBounds(), window.chrome];
  window.maximize();
  await panel.setOnboardingWindowMode('compact');
  expect([window.maximized, window.getBounds()]).toEqual([false, rect(720, 208, 480, 624)]);
  await window.setBounds(rect(700, 200, 600, 700));
  // Asking for the same frame again must not resize it: the size that the user gave it stays.
  await panel.setOnboardingWindowMode('compact');
  expect(window.getBounds()).toEqual(rect(700, 200, 600, 700));
  await panel.setOnboardingWindowMode('expanded');
  const minimumSize = { width: 1000, height: 740 };
  // The frame allows all four window buttons, so only full screen and the minimum size differ from
  // before.
  expect(window.chrome).toEqual({ ...chrome, fullscreenable: false, minimumSize });
  await panel.setOnboardingWindowMode('restore');
  expect([window.getBounds(), window.chrome]).toEqual([bounds, chrome]);
});
