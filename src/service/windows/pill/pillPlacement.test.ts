/*
 * Checks where the pill's window stands and how large it is through resizes, dictation starts,
 * drags and display changes. Before each test a new PillPlacement is wired to a fake shell with
 * two displays, a log of pushed messages and a page that acknowledges resizes at once. Tests steer
 * it through the shared variables, such as targetBounds for the program being dictated into, and
 * compare the window's bounds with fixed numbers.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { PillStartPosition } from '../../../shared/windows/pillPosition.ts';
import { type PillSizeKey, WINDOW_SIZES } from '../../../shared/windows/windowSizes.ts';
import type { Rect } from '../../../shell/index.ts';
import { InputState } from '../inputState.ts';
import { FakeShell, type FakeWindow, fakeDisplay, PushLog } from '../testing/fakeShell.ts';
import { PillPlacement } from './pillPlacement.ts';

const { width: restingWidth, height: restingHeight } = WINDOW_SIZES.BASE;
const rect = (x: number, y: number, width: number = restingWidth, height: number = restingHeight): Rect => ({
  x,
  y,
  width,
  height,
});
/** The window at rest, by its lower right corner. */
const restingAt = (right: number, bottom: number) => rect(right - restingWidth, bottom - restingHeight);
/**
 * Four pixels inside the lower right corner of the main work area, which ends at 0 + 1440 = 1440
 * and 25 + 875 = 900.
 */
const atRest = restingAt(1436, 896);

let shell: FakeShell;
let window: FakeWindow;
let input: InputState;
let push: PushLog;
let placement: PillPlacement;
let targetBounds: Rect | null;

beforeEach(async () => {
  shell = new FakeShell([
    fakeDisplay('main', rect(0, 25, 1440, 875)),
    fakeDisplay('left', rect(-1920, 0, 1920, 1050)),
  ]);
  window = await shell.open({ path: '/', bounds: atRest });
  input = new InputState();
  push = new PushLog();
  // Null stands for a program whose window cannot be found; placement then goes by the display
  // under the pointer.
  targetBounds = null;
  placement = new PillPlacement({
    pill: () => (window.destroyed ? null : window),
    displays: shell.displays,
    target: { lastTargetPid: 7, getTargetWindowBounds: async () => targetBounds },
    input,
    push,
    logger: silentLogger,
  });
  // Answers with the token it was sent, so that a resize does not wait. Tests about the waiting
  // put a silent page in its place.
  push.page = (_name, resize) => placement.acknowledgeResizeMask((resize as { token: number }).token);
});

/**
 * The bounds that a resize reports must also be those the window really has, so each use of this
 * helper checks both.
 */
const boundsAfter = async (size: PillSizeKey) => {
  const { bounds } = await placement.resizeMainWindow(size);
  expect(window.getBounds()).toEqual(bounds);
  return bounds;
};

describe('a resize', () => {
  // The expected numbers share the edges of the pill at rest. For bottom-right, 1036 + 400 and 970
  // + 466 both give 1436; for center, 520 + 200 and 487 + 233 both give 720. The bottom is 896
  // throughout, as in 396 + 500.
  it.each<[PillStartPosition, PillSizeKey, Rect]>([
    ['bottom-right', 'WITH_TOAST', rect(1036, 396, 400, 500)],
    ['bottom-right', 'ASSISTANT', rect(970, 334, 466, 562)],
    ['bottom-left', 'WITH_MENU', rect(4, 616, 240, 280)],
    ['center', 'EXPANDED', rect(520, 396, 400, 500)],
    ['center', 'ASSISTANT', rect(487, 334, 466, 562)],
  ])('from %s to %s keeps the bottom corner, and comes back exactly', async (position, size, grown) => {
    await placement.setPanelStartPosition(position);
    const before = window.getBounds();
    expect(await boundsAfter(size)).toEqual(grown);
    expect(await boundsAfter('BASE')).toEqual(before);
  });

  // The first two names exist on any plain object by inheritance. Only a check for own keys keeps
  // them from being taken for a size without width or height.
  it.each(['constructor', '__proto__', 'HUGE'])(
    'takes the unknown size %s for its size at rest',
    async (size) => {
      const before = window.getBounds();
      expect(await boundsAfter(size as 'BASE')).toEqual(before);
    },
  );

  // Growing upwards from y 25 would leave the work area, so the top is held at 25 and the bottom
  // comes to 525. Shrinking around that bottom would leave the pill lower than before; the
  // remembered resting bounds bring back y 25.
  it('brings a pill back to where the user put it, although the edge of the screen held it on the way up', async () => {
    await window.setBounds(rect(1000, 25));
    expect(await boundsAfter('WITH_TOAST')).toEqual(rect(1000 + restingWidth - 400, 25, 400, 500));
    expect(await boundsAfter('BASE')).toEqual(rect(1000, 25));
  });

  it('shrinks around a window that was moved while it was grown', async () => {
    await boundsAfter('WITH_TOAST');
    // Two pixels off 1036 is within the tolerance, so the remembered resting bounds still count.
    await window.setBounds(rect(1034, 396, 400, 500));
    expect(await boundsAfter('BASE')).toEqual(atRest);
    await boundsAfter('WITH_TOAST');
    // This is a real move, so the resting bounds are dropped. The window now stands on the left
    // half, and shrinking keeps its left edge at 100 and its bottom at 896.
    await window.setBounds(rect(100, 396, 400, 500));
    expect(await boundsAfter('BASE')).toEqual({ ...atRest, x: 100 });
  });

  // The recording size leaves the bounds equal, so no mask is prepared and the page gets no resize
  // message. The one message comes from the return to rest, which reports the side.
  it('changes nothing and asks nobody when a recording starts and ends', async () => {
    expect(await placement.resizeMainWindow('RECORDING')).toEqual({
      success: true,
      bounds: atRest,
      changed: false,
    });
    await placement.resizeMainWindow('BASE');
    expect(push.sent).toEqual([['onMainWindowHorizontalDirectionChanged', 'right']]);
  });

  it('waits until the page holds its content in place', async () => {
    push.page = () => undefined;
    const done = placement.resizeMainWindow('WITH_MENU');
    await Promise.resolve();
    const bounds = rect(1196, 616, 240, 280);
    expect(push.sent).toEqual([['onMainWindowWillResize', { bounds, anchor: 'bottom-right', token: 1 }]]);
    // A token other than the awaited one must not release the resize.
    placement.acknowledgeResizeMask(7);
    await Promise.resolve();
    expect(window.getBounds()).toEqual(atRest);
    placement.acknowledgeResizeMask(1);
    expect(await done).toEqual({ success: true, bounds, changed: true });
  });

  // The window comes out 24 pixels taller than the measured content: 300 gives 324, with its top
  // at 896 - 324 = 572. With the assistant panel open the measured height is ignored and the full
  // 562 is used, while an error card changes nothing.
  it('fits measured surfaces, unless the assistant panel owns the window', async () => {
    await placement.resizeAssistantWindowToContent(300);
    expect(window.getBounds()).toEqual(rect(970, 572, 466, 324));
    await placement.resizeDictationErrorWindowToContent(200);
    expect(window.getBounds()).toEqual(rect(970, 672, 466, 224));
    input.change({ assistantPanelOpen: true });
    await placement.resizeAssistantWindowToContent(300);
    expect(window.getBounds()).toEqual(rect(970, 334, 466, 562));
    expect(await placement.resizeDictationErrorWindowToContent(200)).toEqual({
      success: true,
      bounds: rect(970, 334, 466, 562),
      changed: false,
    });
  });

  // The pill has to be the same living window at the start and after the wait; otherwise the
  // resize ends in a refusal and leaves the bounds alone.
  it('is refused once the window is gone, also while it waits for the page', async () => {
    const gone = { success: false, message: 'Window not available' };
    push.page = () => undefined;
    const waiting = placement.resizeMainWindow('WITH_MENU');
    window.destroy();
    expect(await waiting).toEqual(gone);
    expect(await placement.resizeMainWindow('BASE')).toEqual(gone);
  });
});

describe('a dictation start', () => {
  // The grown size moves along, to four pixels inside the left display's corner at 0, 1050. The
  // resting bounds from the main display must be forgotten on the way, or the shrink would carry
  // the pill back there.
  it('moves the pill to the display of the program being dictated into', async () => {
    await boundsAfter('WITH_TOAST');
    targetBounds = rect(-1000, 100, 800, 600);
    const bounds = rect(-404, 546, 400, 500);
    expect(await placement.repositionToActiveDisplay()).toEqual({ applied: true, bounds });
    expect(window.getBounds()).toEqual(bounds);
    expect(await boundsAfter('BASE')).toEqual(restingAt(-4, 1046));
  });

  // Pulling back only clamps: the right edge ends at 1440, not at the 1436 of a start position.
  it('pulls a pill back onto its display, and otherwise leaves it there', async () => {
    expect(await placement.repositionToActiveDisplay()).toEqual({ applied: false, reason: 'same-display' });
    await window.setBounds({ ...atRest, x: 1400 });
    expect(await placement.repositionToActiveDisplay()).toEqual({
      applied: true,
      bounds: restingAt(1440, 896),
    });
  });

  // The second request supersedes the first, and the cancel supersedes the second. Both still
  // resolve, with a reason instead of a move.
  it('moves nothing after a newer request or a cancel', async () => {
    targetBounds = rect(-1000, 100, 800, 600);
    const first = placement.repositionToActiveDisplay();
    const second = placement.repositionToActiveDisplay(Promise.resolve(7));
    placement.cancelPendingPlacement();
    const superseded = { applied: false, reason: 'superseded' };
    expect(await Promise.all([first, second])).toEqual([superseded, superseded]);
    expect(window.getBounds()).toEqual(atRest);
  });
});

describe('a drag', () => {
  const dragTo = async (x: number, y: number) => {
    placement.startWindowDrag();
    await window.dropAt({ x, y });
    // startWindowDrag returns before the drag is over. This extra turn lets the code after the
    // drag record the move before a test looks.
    await Promise.resolve();
  };

  // The drop at y -124 is held at the top of the work area, 25. Choosing a start position clears
  // the mark of a manual placement, so the next request is answered by display again.
  it('keeps the pill on the screen and switches automatic placement off, until a start position is chosen', async () => {
    await dragTo(228, -124);
    expect(window.getBounds()).toEqual(rect(228, 25));
    expect(push.sent).toEqual([['onMainWindowHorizontalDirectionChanged', 'left']]);
    expect(await placement.repositionToActiveDisplay()).toEqual({
      applied: false,
      reason: 'manual-position',
    });
    await placement.setPanelStartPosition('bottom-right');
    expect(window.getBounds()).toEqual(atRest);
    expect(await placement.repositionToActiveDisplay()).toMatchObject({ reason: 'same-display' });
  });

  // The tolerance includes exactly two pixels, so the pill does not count as placed by hand.
  it('of a pixel or two is only a click', async () => {
    await dragTo(atRest.x, atRest.y - 2);
    expect(await placement.repositionToActiveDisplay()).toMatchObject({ reason: 'same-display' });
  });

  it('has nothing to hold without a window', () => {
    window.destroy();
    expect(placement.startWindowDrag()).toEqual({ success: false, message: 'Window not available' });
  });
});

describe('a smaller display', () => {
  const shrink = () => {
    // Changes the shell's own list in place, so that the placement finds one smaller display when
    // it looks again.
    shell.displays.all().splice(0, 2, fakeDisplay('main', rect(0, 0, 1024, 768)));
    shell.displays.emit('changed');
  };

  it('has the pill in its corner again', async () => {
    shrink();
    // Polled because the listener starts the move in a queue and hands no promise back.
    await expect.poll(() => window.getBounds()).toEqual(restingAt(1020, 764));
  });

  // Dropped at x 1100, the pill lies beyond the new width of 1024. Clamping brings its right edge
  // to 1024 without a margin and leaves y at 300, where an unplaced pill would go to its corner.
  it('keeps a pill that the user has placed as near to its place as it can', async () => {
    placement.startWindowDrag();
    await window.dropAt({ x: 1100, y: 300 });
    await Promise.resolve();
    shrink();
    await expect.poll(() => window.getBounds()).toEqual({ ...restingAt(1024, 0), y: 300 });
  });
});
