import { useEffect } from 'react';
import type { Bounds, PillAnchor } from '../../../../shared/bridge/windowRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { boundsMatch, readPageBounds, SETTLED_FRAME_COUNT } from './pageBounds.ts';

const PLAN_SETTLE_TIMEOUT_MS = 900;

interface Shift {
  x: number;
  y: number;
}

/** How far the content must move so that its anchor stands where it will stand in the target bounds. */
export function calculateWindowAnchorCompensation(
  target: Bounds,
  current: Bounds,
  anchor: PillAnchor,
): Shift {
  const y = target.y + target.height - (current.y + current.height);
  const left = target.x - current.x;
  const widening = target.width - current.width;
  return { x: left + { 'bottom-left': 0, center: widening / 2, 'bottom-right': widening }[anchor], y };
}

interface ResizePlan {
  bounds: Bounds;
  anchor: PillAnchor;
  initial: Bounds;
  started: boolean;
  settledFrames: number;
  installedAt: number;
}

/** Keeps the pill in its place while its window moves in one frame and changes its size in another. */
function followResizes(root: HTMLElement): () => void {
  // On Linux the window itself does both in one step. Only the page hears of them one by one.
  const changesAtOnce = bridge.getPlatform() === 'linux';
  let plan: ResizePlan | null = null;
  let frame = 0;

  const shift = ({ x, y }: Shift) => {
    root.style.setProperty('--window-resize-compensation-x', `${x}px`);
    root.style.setProperty('--window-resize-compensation-y', `${y}px`);
  };
  const end = () => {
    plan = null;
    cancelAnimationFrame(frame);
    shift({ x: 0, y: 0 });
  };
  const sample = () => {
    if (!plan) return;
    const current = readPageBounds();
    plan.started ||= !boundsMatch(current, plan.initial);
    if (plan.started) {
      shift(calculateWindowAnchorCompensation(plan.bounds, current, plan.anchor));
      plan.settledFrames = boundsMatch(current, plan.bounds) ? plan.settledFrames + 1 : 0;
    }
    const expired = performance.now() - plan.installedAt >= PLAN_SETTLE_TIMEOUT_MS;
    if (expired || plan.settledFrames >= SETTLED_FRAME_COUNT) end();
    else frame = requestAnimationFrame(sample);
  };
  // It comes before the new size is painted
  const onResize = () => {
    if (!plan) return;
    plan.started = true;
    shift(calculateWindowAnchorCompensation(plan.bounds, readPageBounds(), plan.anchor));
  };

  const unsubscribe = bridge.onMainWindowWillResize((request) => {
    end();
    if (request.anchor === 'none') return;
    const { bounds, anchor, token } = request;
    if (!changesAtOnce) {
      const initial = readPageBounds();
      plan = { bounds, anchor, initial, started: false, settledFrames: 0, installedAt: performance.now() };
      frame = requestAnimationFrame(sample);
    }
    bridge.ackMainWindowResizeMask(token);
  });
  window.addEventListener('resize', onResize);
  return () => {
    unsubscribe();
    window.removeEventListener('resize', onResize);
    end();
  };
}

/** For the page's root element, whose content must be shifted by the two style variables that this sets. */
export function useWindowResizeCompensation(): void {
  useEffect(() => {
    const root = document.querySelector<HTMLElement>('.dictation-window');
    return root ? followResizes(root) : undefined;
  }, []);
}
