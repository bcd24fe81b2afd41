import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { ResizeResult } from '../../../../shared/bridge/windowRecords.ts';
import { type PillSizeKey, WINDOW_SIZES } from '../../../../shared/windows/windowSizes.ts';
import { PillSizeOwner, type SizeOwnerFacts } from './pillSizeOwner.ts';
import { createPillVisibilityHandoff } from './pillVisibilityHandoff.ts';
import { createMainWindowResizeCoordinator } from './resizeCoordinator.ts';
import { calculateWindowAnchorCompensation } from './useWindowResizeCompensation.ts';
import { resolveMainWindowSizeKey, SIZE_RANK, type WindowSizeFacts } from './windowSizeKey.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('every size of the window has a rank', () => {
  // PillSizeOwner compares ranks to tell growing from shrinking. A size without one would make
  // that comparison false, and even a larger window would wait for the shrink delay.
  expect(Object.keys(SIZE_RANK).sort()).toEqual(Object.keys(WINDOW_SIZES).sort());
});

// The rows give the precedence: a panel beats an error, an error beats a menu, and a toast beats
// the compact pill. A menu together with a toast or a compact pill needs the expanded size.
test.each<[Partial<WindowSizeFacts>, PillSizeKey]>([
  [{}, 'BASE'],
  [{ compactPill: true }, 'RECORDING'],
  [{ compactPill: true, toastCount: 1 }, 'WITH_TOAST'],
  [{ menuOpen: true }, 'WITH_MENU'],
  [{ menuOpen: true, compactPill: true }, 'EXPANDED'],
  [{ menuOpen: true, toastCount: 1 }, 'EXPANDED'],
  [{ menuOpen: true, toastCount: 1, dictationErrorActionCount: 1 }, 'DICTATION_ERROR'],
  [{ menuOpen: true, toastCount: 1, dictationErrorActionCount: 2 }, 'DICTATION_ERROR_WITH_TRANSCRIPT'],
  [{ panelOpen: true, dictationErrorActionCount: 2 }, 'ASSISTANT'],
])('%o needs the size %s', (facts, size) => {
  // The error count is left out of these defaults, so most rows also check that a missing count
  // means no error.
  const nothing = { panelOpen: false, menuOpen: false, toastCount: 0, compactPill: false };
  expect(resolveMainWindowSizeKey({ ...nothing, ...facts })).toBe(size);
});

describe('the queue of sizes', () => {
  // Builds a queue whose requests stay unanswered until the case calls answer, which keeps one
  // active while others arrive.
  function createQueue() {
    const asked: Array<string | number> = [];
    const answers: Array<(result: ResizeResult) => void> = [];
    const ask = (size: string | number) => {
      asked.push(size);
      return new Promise<ResizeResult>((resolve) => answers.push(resolve));
    };
    const queue = createMainWindowResizeCoordinator({
      resizeMainWindow: ask,
      resizeAssistantWindowToContent: ask,
      waitForBounds: async () => undefined,
    });
    // Answers the oldest open request. Advancing by 0 ms lets the promises run, so the queue has
    // already sent its next entry when this returns; with nothing open it does no harm.
    const answer = async (result: ResizeResult = { success: true, changed: true }) => {
      answers.shift()?.(result);
      await vi.advanceTimersByTimeAsync(0);
    };
    return { queue, asked, answer };
  }

  it('keeps only the newest height that waits', async () => {
    const { queue, asked, answer } = createQueue();
    const results = [
      queue.resizeMainWindow('WITH_TOAST'),
      ...[200, 210, 220].map((height) => queue.resizeAssistantWindowToContent(height)),
    ];
    // WITH_TOAST is on its way while 210 replaces 200 and 220 replaces 210. The first answer sends
    // 220, the second one completes it.
    await answer();
    await answer();
    expect(asked).toEqual(['WITH_TOAST', 220]);
    const superseded = { success: false, superseded: true, message: 'Superseded by a newer resize' };
    const done = { success: true, changed: true };
    expect(await Promise.all(results)).toEqual([done, superseded, superseded, done]);
  });

  it('answers a repeated size by itself, and asks again after another one', async () => {
    const { queue, asked, answer } = createQueue();
    void queue.resizeMainWindow('BASE');
    await answer();
    // This await would never end if the size were sent again, since nobody answers it. The queue
    // repeats its last result with changed set to false.
    expect(await queue.resizeMainWindow('BASE')).toEqual({ success: true, changed: false });
    void queue.resizeMainWindow('WITH_MENU');
    await answer();
    void queue.resizeMainWindow('BASE');
    // No answer is needed before this check, because an idle queue invokes a request
    // synchronously. BASE is sent again since only the last size is remembered, not each one
    // reached.
    expect(asked).toEqual(['BASE', 'WITH_MENU', 'BASE']);
  });

  it('asks again after a size that failed or was refused', async () => {
    const resizeMainWindow = vi.fn<() => Promise<ResizeResult>>(async () => ({ success: true }));
    // The first call throws, the second is refused and later ones succeed. Neither failure may be
    // remembered as the place where the window stands, so the same size goes out three times.
    resizeMainWindow.mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce({ success: false });
    const queue = createMainWindowResizeCoordinator({
      resizeMainWindow,
      resizeAssistantWindowToContent: async () => ({ success: true }),
      waitForBounds: async () => undefined,
    });
    await expect(queue.resizeMainWindow('BASE')).rejects.toThrow('gone');
    expect(await queue.resizeMainWindow('BASE')).toEqual({ success: false });
    expect(await queue.resizeMainWindow('BASE')).toEqual({ success: true });
  });

  it('sends a height that makes no sense as one pixel, and nothing once it is closed', async () => {
    const { queue, asked, answer } = createQueue();
    // Both -20 and NaN become 1, so the second is a repetition that is not sent. 12.4 is rounded
    // to 12, which leaves 1 and 12 as the heights asked for.
    for (const height of [-20, Number.NaN, 12.4]) {
      void queue.resizeAssistantWindowToContent(height);
      await answer();
    }
    queue.dispose();
    expect(await queue.resizeMainWindow('BASE')).toMatchObject({ success: false, superseded: true });
    expect(asked).toEqual([1, 12]);
  });
});

describe('the owner of the size', () => {
  const atRest: SizeOwnerFacts = {
    dictationErrorActionCount: 0,
    toastCount: 0,
    isCommandMenuOpen: false,
    isCompactPill: false,
    isDictationActive: false,
    panelOwnsWindow: false,
  };

  // Records sizes and visibility changes in one list, so that their order can be compared. The
  // owner starts at rest, which is why BASE comes first in the events unless a case has cleared
  // them.
  function createOwner({ autoHides = false } = {}) {
    const events: string[] = [];
    const owner = new PillSizeOwner({
      requestMainWindowSize: async (size) => void events.push(size),
      hideWindow: async () => void events.push('hidden'),
      autoHides: () => autoHides,
      onDictationErrorHandoff: (active) => events.push(active ? 'pill away' : 'pill back'),
      onPanelReturn: (active) => events.push(active ? 'pill away' : 'pill back'),
    });
    /** What happened since the last call. */
    const eventsAfter = async (milliseconds: number) => {
      await vi.advanceTimersByTimeAsync(milliseconds);
      return events.splice(0);
    };
    const show = (facts: Partial<SizeOwnerFacts>) => owner.follow({ ...atRest, ...facts });
    show({});
    return { show, eventsAfter };
  }

  it('grows at once and shrinks only when the state lasts', async () => {
    const { show, eventsAfter } = createOwner();
    show({ toastCount: 1 });
    expect(await eventsAfter(0)).toEqual(['BASE', 'WITH_TOAST']);
    // The recording size ranks below the toast, so its request waits 340 ms. One millisecond
    // before that the toast returns, cancels the timer and asks for its own size again.
    show({ isCompactPill: true });
    expect(await eventsAfter(339)).toEqual([]);
    show({ toastCount: 1 });
    expect(await eventsAfter(1000)).toEqual(['WITH_TOAST']);
    show({});
    // Drawn again for another reason
    await eventsAfter(200);
    // An unchanged target returns before the timer is touched. The shrink therefore comes 200 +
    // 140 = 340 ms after the first of the two calls; a restarted timer would still be waiting.
    show({});
    expect(await eventsAfter(140)).toEqual(['BASE']);
  });

  it('shows the pill again only when the error card has left the window', async () => {
    const { show, eventsAfter } = createOwner();
    show({ dictationErrorActionCount: 2 });
    // The pill goes away before the size of the card is requested, so it is not seen in a window
    // that is about to change.
    expect(await eventsAfter(0)).toEqual(['BASE', 'pill away', 'DICTATION_ERROR_WITH_TRANSCRIPT']);
    // Leaving an error skips the shrink delay: the hidden pill waits for this resize and comes
    // back after it.
    show({});
    expect(await eventsAfter(1000)).toEqual(['BASE', 'pill back']);
  });

  it('hides the window after an error card when the pill hides itself, but not from the next dictation', async () => {
    const { show, eventsAfter } = createOwner({ autoHides: true });
    show({ dictationErrorActionCount: 1 });
    show({});
    // The suppression is lifted even though the window is hidden; otherwise the pill would be
    // missing when the window is shown again.
    expect((await eventsAfter(1000)).slice(-2)).toEqual(['hidden', 'pill back']);
    show({ dictationErrorActionCount: 1 });
    // The active dictation is read only after the resize, and it overrules autoHides, so no
    // 'hidden' comes between the size and the pill.
    show({ isDictationActive: true });
    expect((await eventsAfter(1000)).slice(-2)).toEqual(['BASE', 'pill back']);
  });

  it('hides the pill while the window comes back from a panel', async () => {
    const { show, eventsAfter } = createOwner();
    show({ panelOwnsWindow: true });
    await eventsAfter(0);
    show({ toastCount: 1 });
    // The pill has 180 ms to fade before the window moves, so at 179 ms no size may have been
    // requested.
    expect(await eventsAfter(179)).toEqual(['pill away']);
    expect(await eventsAfter(1000)).toEqual(['WITH_TOAST', 'pill back']);
  });

  it('gives the pill back at once to a panel that opens again', async () => {
    const { show, eventsAfter } = createOwner();
    show({ panelOwnsWindow: true });
    show({});
    expect(await eventsAfter(100)).toEqual(['BASE', 'pill away']);
    show({ panelOwnsWindow: true });
    // The reopened panel releases the pill without a resize. When the 180 ms of the first return
    // end, the owner finds the window reserved and asks for nothing, so no second BASE appears.
    expect(await eventsAfter(1000)).toEqual(['pill back']);
  });
});

describe('a pill hidden for a while', () => {
  // Starts with the pill already hidden, so the first entry in seen is true in each case.
  const createHandoff = () => {
    const seen: boolean[] = [];
    const handoff = createPillVisibilityHandoff({
      onSuppressedChange: (suppressed) => seen.push(suppressed),
      waitForFrames: async () => undefined,
    });
    handoff.suppress();
    return { handoff, seen };
  };
  const released = { released: true, superseded: false };
  const superseded = { released: false, superseded: true };

  // Each interference happens inside the settle step, while the first release is still under way.
  // In the last row the pill does come back, but through the newer release, and only once.
  it.each<[string, (handoff: ReturnType<typeof createPillVisibilityHandoff>) => void, boolean[]]>([
    ['hidden again', (handoff) => handoff.suppress(), [true]],
    ['cancelled', (handoff) => handoff.cancel(), [true]],
    ['closed', (handoff) => handoff.dispose(), [true]],
    ['released anew', (handoff) => void handoff.releaseAfter(async () => undefined), [true, false]],
  ])('does not come back for a release that was %s meanwhile', async (_how, interfere, expected) => {
    const { handoff, seen } = createHandoff();
    const release = handoff.releaseAfter(async () => interfere(handoff));
    expect(await release).toEqual(superseded);
    expect(seen).toEqual(expected);
  });

  it('comes back although its window could not be changed', async () => {
    const { handoff, seen } = createHandoff();
    // A failing settle step skips the wait for frames, yet the release counts as done and the pill
    // is shown.
    expect(await handoff.releaseAfter(() => Promise.reject(new Error('gone')))).toEqual(released);
    expect(seen).toEqual([true, false]);
  });
});

test.each([
  ['bottom-right', { x: -32, y: 0 }],
  ['bottom-left', { x: 0, y: 0 }],
  ['center', { x: -16, y: 0 }],
] as const)('a page that has grown before its window moved holds the %s corner', (anchor, shift) => {
  // The page is 240 - 208 = 32 px wider than its target. Holding the right edge shifts it by all
  // 32, holding the centre by half, and holding the left edge by nothing; the heights agree, so y
  // stays 0.
  const target = { x: 100, y: 100, width: 208, height: 120 };
  const current = { x: 100, y: 100, width: 240, height: 120 };
  expect(calculateWindowAnchorCompensation(target, current, anchor)).toEqual(shift);
});
