import { type TouchEvent, type UIEvent, useLayoutEffect, useRef, useState, type WheelEvent } from 'react';
import { createScrollFollowController, overflowOf } from './scrollFollow.ts';

const NEAR_BOTTOM_PX = 40;

/**
 * Keeps a scrolling element at its end while it or its first child grows, unless the reader has scrolled away.
 * Spread the answer on that element.
 */
export function useScrollFollow(
  content: unknown,
  { resetToTop = false, isPaused = false, nearBottom = NEAR_BOTTOM_PX } = {},
) {
  const ref = useRef<HTMLDivElement>(null);
  const touchedAt = useRef<number>(undefined);
  const lastTop = useRef(0);
  const [controller] = useState(() => createScrollFollowController({ nearBottomThreshold: nearBottom }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: new content may stand in a new first child
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    if (isPaused) return controller.follow();
    if (resetToTop) {
      controller.follow();
      element.scrollTop = 0;
      return;
    }
    const follow = () => {
      if (!controller.isFollowing() || overflowOf(element) - element.scrollTop <= 1) return;
      element.scrollTop = overflowOf(element);
      lastTop.current = element.scrollTop;
    };
    follow();
    const sizes = new ResizeObserver(follow);
    for (const watched of [element, element.firstElementChild]) if (watched) sizes.observe(watched);
    return () => sizes.disconnect();
  }, [content, resetToTop, isPaused, controller]);

  const leave = ({ currentTarget, target }: UIEvent) => {
    // The events of a popover come this way too
    if (overflowOf(currentTarget) > 1 && currentTarget.contains(target as Node)) controller.leaveBottom();
  };
  return {
    ref,
    onScroll({ currentTarget }: UIEvent) {
      // By the time that our own scroll is reported, the content may have grown again
      const hasMovedUp = currentTarget.scrollTop < lastTop.current;
      lastTop.current = currentTarget.scrollTop;
      if (hasMovedUp || !controller.isFollowing()) controller.update(currentTarget);
    },
    onWheel(event: WheelEvent) {
      if (event.deltaY < 0) leave(event);
    },
    onTouchStart({ touches }: TouchEvent) {
      touchedAt.current = touches[0]?.clientY;
    },
    onTouchMove(event: TouchEvent) {
      const y = event.touches[0]?.clientY ?? 0;
      if (y > (touchedAt.current ?? y)) leave(event);
      touchedAt.current = y;
    },
  };
}
