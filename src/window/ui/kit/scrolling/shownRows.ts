import { defaultRangeExtractor, type Range } from '@tanstack/react-virtual';

/**
 * The rows in sight, and those that have the focus or an open menu. Without them the focus would pass to a neighbour, which
 * draws the list back to it, and a name that is being typed would be lost.
 */
export function shownRows(list: Element | null, range: Range, kept: number[] = []): number[] {
  const used = list ? [document.activeElement, ...list.querySelectorAll('[data-state="open"]')] : [];
  const inUse = used
    .map((element) => element?.closest<HTMLElement>('[data-index]'))
    .flatMap((row) => (row && list?.contains(row) ? Number(row.dataset.index) : []))
    .filter((index) => index < range.count);
  return [...new Set([...defaultRangeExtractor(range), ...kept, ...inUse])].sort((one, other) => one - other);
}
