/*
 * Tests the pill's window through a whole WindowManager: opening, failed loads, crashes,
 * visibility and which clicks it takes. createManager builds a new fake shell and message log and
 * stores them in shared variables, so a test must call it before reading either. Most tests then
 * use open, which plays a page that loads to the end. The clock is faked, and delays pass only
 * when it is moved on.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainWindowInputRegion } from '../../../shared/bridge/windowRecords.ts';
import { getLinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { WINDOW_SIZES } from '../../../shared/windows/windowSizes.ts';
import type { Rect } from '../../../shell/index.ts';
import { FakeShell, type FakeWindow, fakeDisplay, PushLog } from '../testing/fakeShell.ts';
import { WindowManager } from '../windowManager.ts';
import type { PillWindow } from './pillWindow.ts';

const { width, height } = WINDOW_SIZES.BASE;
const rect = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });

let shell: FakeShell;
let push: PushLog;

function createManager(platform: Platform = 'linux'): WindowManager {
  push = new PushLog();
  shell = new FakeShell([
    fakeDisplay('main', rect(0, 25, 1440, 875)),
    fakeDisplay('right', rect(1440, 0, 1920, 1080)),
  ]);
  return new WindowManager({
    shell,
    userData: '',
    desktop: { platform, session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push,
    // Returns the key itself, so no texts have to be loaded.
    translate: (key) => key,
    logger: silentLogger,
  });
}

/**
 * The window appears some time after createMainWindow is called, so this waits for the newest one.
 * Vitest moves a faked clock on by the interval at each check, and 1 ms keeps that from setting
 * off the longer delays under test.
 */
const opened = () => vi.waitUntil(() => shell.windows.at(-1), { interval: 1 });

/**
 * The order matters: the promise of createMainWindow is still pending while the page loads, so the
 * loading has to be finished before it is awaited.
 */
async function open(pill: PillWindow): Promise<FakeWindow> {
  const created = pill.createMainWindow();
  const window = await opened();
  window.finishLoading();
  await created;
  return window;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('opening', () => {
  it('puts one pill on the display under the pointer, which lets clicks through and never takes the focus', async () => {
    const { pill } = createManager();
    shell.displays.pointer = { x: 2000, y: 500 };
    // A second call while the first is under way must not open another window; the list below
    // holds just one.
    void pill.createMainWindow();
    const window = await open(pill);
    expect(shell.windows).toEqual([window]);
    // The right display ends at 1440 + 1920 = 3360 and 1080, and the pill keeps four pixels from
    // both edges. An empty input region takes no clicks, whereas null would take them all.
    expect(window.getBounds()).toEqual(rect(3356 - width, 1076 - height, width, height));
    expect(window).toMatchObject({ visible: true, focused: false, inputRegion: [], level: 'screen-saver' });
    expect(push.sent).toContainEqual(['onMainWindowHorizontalDirectionChanged', 'right']);
  });

  it('tells its page on which side it stands as soon as the desktop has moved it there', async () => {
    const window = await open(createManager().pill);
    // Plays a desktop that moves the window by itself. The pill opened in a right corner, so the
    // message about the left side can only come from this move.
    await window.setBounds(rect(4, 1076 - height, width, height));
    expect(push.sent).toContainEqual(['onMainWindowHorizontalDirectionChanged', 'left']);
  });

  it('shows no pill by itself when the user has it hide', async () => {
    const { pill } = createManager();
    pill.setFloatingIconAutoHide(true);
    const window = await open(pill);
    // The same ten seconds bring up a pill whose page never paints, so this shows that the
    // fallback respects the user's choice. An explicit request to show it still works.
    vi.advanceTimersByTime(10_000);
    expect(window.visible).toBe(false);
    pill.showDictationPanel();
    expect(window.visible).toBe(true);
  });

  it('shows a pill at last whose page never paints', async () => {
    const { pill } = createManager();
    void pill.createMainWindow();
    // finishLoading is left out on purpose, and the creation is not awaited because it would stay
    // pending.
    const window = await opened();
    vi.advanceTimersByTime(10_000);
    expect(window.visible).toBe(true);
  });

  it('fails and says so once when the page cannot be loaded', async () => {
    const { pill } = createManager();
    const created = pill.createMainWindow();
    const window = await opened();
    window.emit('load-failed', -6, 'FILE_NOT_FOUND', 'https://app/');
    await expect(created).rejects.toThrow('FILE_NOT_FOUND: https://app/');
    // A repeated failure must not put a second message box on the screen.
    window.emit('load-failed', -6, 'FILE_NOT_FOUND', 'https://app/');
    expect(shell.boxes).toHaveLength(1);
  });
});

it('comes back a second after its page died, with nothing running any more', async () => {
  const { pill, input } = createManager();
  const window = await open(pill);
  const idle = input.now;
  const lost = vi.fn();
  pill.on('page-gone', lost);
  input.change({ lifecycle: 'processing', inputKind: 'assistant', assistantPanelOpen: true });

  // A clean exit is no crash, so the running dictation keeps its state. The crash below resets the
  // input to what it was at the start, tells listeners once and reloads after 1000 ms.
  window.emit('page-gone', 'clean-exit', 0);
  expect(input.now.lifecycle).toBe('processing');
  window.crashed = true;
  window.emit('page-gone', 'crashed', 11);
  expect(input.now).toEqual(idle);
  expect(lost).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(1000);
  expect(window.reloads).toBe(1);
});

describe('showing and hiding', () => {
  it('tells the page whether anybody sees it', async () => {
    const { pill } = createManager();
    const window = await open(pill);
    // Drops the messages from opening, so that the list below holds only what follows.
    push.sent.length = 0;
    pill.hideDictationPanel();
    pill.showDictationPanel();
    window.minimize();
    pill.showDictationPanel();
    window.emit('resize');
    const told = (visible: boolean) => ['onMainWindowVisibilityChanged', visible];
    // In order: hidden, shown, minimized, shown again, resized. The last true repeats the one
    // before it, as a resize reports the visibility even when it has not changed.
    expect(push.sent).toEqual([false, true, false, true, true].map(told));
  });

  it('keeps the window of an open assistant panel where it is', async () => {
    const { pill, input } = createManager();
    const window = await open(pill);
    const bounds = window.getBounds();
    input.change({ assistantPanelOpen: true });
    // There is no target program, so a reposition would go by this pointer. The open panel has to
    // prevent it.
    shell.displays.pointer = { x: 2000, y: 500 };
    pill.hideDictationPanel();
    pill.showDictationPanel({ reposition: true });
    // The async form also lets promises run between timers, so a late move would have happened
    // before the bounds are compared.
    await vi.advanceTimersByTimeAsync(100);
    expect(window).toMatchObject({ visible: true, contentProtected: true });
    expect(window.getBounds()).toEqual(bounds);
  });

  it.each([true, false])('stays at rest unless the user wants it away (%s)', async (autoHide) => {
    const { pill } = createManager();
    const window = await open(pill);
    pill.setFloatingIconAutoHide(autoHide);
    pill.hideAtRest();
    expect(window.visible).toBe(!autoHide);
  });

  it('shows nothing while the first run holds the screen', async () => {
    const { pill, input } = createManager();
    // Set before opening, so that neither the first showing nor the explicit request below gets
    // through.
    input.change({ onboardingActive: true });
    const window = await open(pill);
    pill.showDictationPanel({ focus: true });
    expect(window.visible).toBe(false);
  });
});

describe('the pointer', () => {
  // By default the viewport is as large as the window, so page and window pixels are the same.
  const region = (over: Partial<MainWindowInputRegion> = {}): MainWindowInputRegion => ({
    viewportWidth: width,
    viewportHeight: height,
    x: 138,
    y: 76.5,
    width: 40,
    height: 40,
    ...over,
  });

  // Edges are rounded outwards so that no part of the pill is cut off: 76.5 to 116.5 becomes 76 to
  // 117, a height of 41. With half the viewport width, x doubles from 138 to 276 and the width
  // from 40 to 80.
  it.each([
    ['all of the window', null, null],
    ['the pill', region(), [rect(138, 76, 40, 41)]],
    ['a pill on a page that is zoomed', region({ viewportWidth: width / 2 }), [rect(276, 76, 80, 41)]],
    ['nothing', region({ width: 0, height: 0 }), []],
  ])('is taken by %s', async (_name, wanted, taken) => {
    const { pill } = createManager();
    const window = await open(pill);
    expect(pill.setMainWindowInputRegion(wanted)).toBe(true);
    expect(window.inputRegion).toEqual(taken);
    pill.hideDictationPanel();
    // A hidden window answers false, even for a region it accepted while visible.
    expect(pill.setMainWindowInputRegion(wanted)).toBe(false);
  });

  // A viewport of zero width gives no scale to convert with. The call throws, but the window first
  // goes back to taking all clicks, since an empty region would leave the pill out of reach.
  it('still reaches the pill after a region that makes no sense', async () => {
    const { pill } = createManager();
    const window = await open(pill);
    expect(() => pill.setMainWindowInputRegion(region({ viewportWidth: 0 }))).toThrow('Invalid input region');
    expect(window.inputRegion).toBeNull();
  });

  it('is let through on macOS until the page asks for it, and never on Windows', async () => {
    const regions = async (platform: Platform) => {
      const { pill } = createManager(platform);
      const window = await open(pill);
      // Read before the page asks, because the next call may change it.
      const created = window.inputRegion;
      pill.setMainWindowInteractivity(true);
      return [created, window.inputRegion];
    };
    expect(await regions('darwin')).toEqual([[], null]);
    expect(await regions('win32')).toEqual([null, null]);
  });
});
