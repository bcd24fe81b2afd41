/*
 * Measures, in the page itself, the card elements that hold text of their own, and returns one
 * line per collision: "a | b" for two texts that overlap, "a | edge" for one that passes the right
 * edge of its card. An empty list means that nothing collides.
 */
import type { Locator } from 'playwright-core';

/** The texts on this page's cards that reach into each other or out of their card. */
export const collidingTexts = (page: Locator): Promise<string[]> =>
  page.evaluate((shown) => {
    const range = document.createRange();
    const texts = [...shown.querySelectorAll('.kit-card *')]
      .filter((element) => [...element.childNodes].some(({ nodeType }) => nodeType === Node.TEXT_NODE))
      .map((element) => {
        range.selectNodeContents(element);
        const [written, own] = [range.getBoundingClientRect(), element.getBoundingClientRect()];
        const isClipped = getComputedStyle(element).overflowX !== 'visible';
        // Text that its element clips cannot be seen beyond the element's own box.
        const right = isClipped ? Math.min(written.right, own.right) : written.right;
        const { left, top, bottom } = written;
        return { element, text: element.textContent, left, right, top, bottom };
      })
      .filter(({ left, right }) => right - left > 2);
    return texts.flatMap((one, index) => {
      const card = one.element.closest('.kit-card')?.getBoundingClientRect();
      const isCut = card !== undefined && one.right > card.right + 1;
      const others = texts
        .slice(index + 1)
        .filter(
          (other) =>
            !one.element.contains(other.element) &&
            Math.min(one.right, other.right) - Math.max(one.left, other.left) > 1 &&
            Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 3,
        );
      return [...(isCut ? [`${one.text} | edge`] : []), ...others.map(({ text }) => `${one.text} | ${text}`)];
    });
  });
