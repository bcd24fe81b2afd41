import { createScrollFollowController, overflowOf } from '../kit/scrolling/scrollFollow.ts';

const NEAR_BOTTOM_PX = 80;
const GAP_PX = 32;
const INSET = '--floating-inset';

/** Of the scrolling elements, the one that has the most to scroll. */
function activeScrollerOf(content: Element): Element | undefined {
  const scrollers = [content, ...content.querySelectorAll('.kit-scroll')];
  return scrollers
    .filter((one) => overflowOf(one) > 2)
    .sort((one, other) => overflowOf(other) - overflowOf(one))[0];
}

/**
 * Keeps the end of a note above the chat that floats over it: the content pads itself by `--floating-inset`, and stays
 * at its bottom until the reader scrolls up. Answers how to end that.
 */
export function attachFloatingChatScrollGuard(panel: HTMLElement, content: HTMLElement): () => void {
  const controller = createScrollFollowController({ nearBottomThreshold: NEAR_BOTTOM_PX });
  const listening = new AbortController();
  const options = { capture: true, passive: true, signal: listening.signal };
  let frame = 0;
  let touchedAt: number | undefined;

  function makeRoom(): void {
    content.style.setProperty(INSET, `${panel.offsetHeight + GAP_PX}px`);
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      const scroller = activeScrollerOf(content);
      if (scroller && controller.isFollowing()) scroller.scrollTop = overflowOf(scroller);
    });
  }
  function leaveBottom({ target }: Event): void {
    if (activeScrollerOf(content)?.contains(target as Node)) controller.leaveBottom();
  }
  function onScroll({ target }: Event): void {
    const scroller = activeScrollerOf(content);
    if (scroller && scroller === target) controller.update(scroller);
  }
  function onTouch(event: TouchEvent): void {
    const y = event.touches[0]?.clientY ?? 0;
    if (event.type === 'touchmove' && y > (touchedAt ?? y)) leaveBottom(event);
    touchedAt = y;
  }

  content.addEventListener('scroll', onScroll, options);
  content.addEventListener('wheel', (event) => event.deltaY < 0 && leaveBottom(event), options);
  for (const type of ['touchstart', 'touchmove'] as const) content.addEventListener(type, onTouch, options);
  const sizes = new ResizeObserver(makeRoom);
  for (const watched of [panel, content]) sizes.observe(watched);
  makeRoom();
  return () => {
    listening.abort();
    sizes.disconnect();
    cancelAnimationFrame(frame);
    content.style.removeProperty(INSET);
  };
}
