import { useVirtualizer, type Virtualizer } from '@tanstack/react-virtual';
import {
  type ComponentProps,
  type ReactNode,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
} from 'react';
import { shownRows } from './shownRows.ts';

interface VirtualRowsProps<Row> extends Omit<ComponentProps<'div'>, 'children'> {
  rows: readonly Row[];
  /** In pixels. Keep the function the same between renders. */
  heightOf(row: Row): number;
  /** Each row is as high as what it shows; `heightOf` then only guesses. */
  measured?: boolean;
  /** Rows that must exist even out of sight: one that has the focus, or is being dragged. */
  keep?(row: Row): boolean;
  /** A hook for the key of what was chosen, which then needs no new drawing of the rows. */
  useChosen?(): string | null;
  children(row: Row): ReactNode;
}

interface ChosenRowProps extends Required<Pick<VirtualRowsProps<{ key: string }>, 'rows' | 'useChosen'>> {
  list: HTMLElement;
  virtualizer: Virtualizer<Element, Element>;
}

/** Comes into sight, unless it was chosen in the list itself. */
function ChosenRow({ rows, useChosen, list, virtualizer }: ChosenRowProps) {
  const chosen = useChosen();
  const index = chosen ? rows.findIndex(({ key }) => key === chosen) : -1;
  const isThere = index >= 0;
  const reveal = useEffectEvent(() => {
    if (!list.contains(document.activeElement)) virtualizer.scrollToIndex(index);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another one was chosen
  useEffect(() => {
    if (isThere) reveal();
  }, [chosen, isThere]);
  return null;
}

/** Draws only those rows of a long list that are in sight of the `kit-scroll` around it, or nearly so. */
export function VirtualRows<Row extends { key: string }>({
  rows,
  heightOf,
  measured = false,
  keep,
  useChosen,
  children,
  ...props
}: VirtualRowsProps<Row>) {
  const [list, setList] = useState<HTMLDivElement | null>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  const scroller = list?.closest('.kit-scroll') ?? null;

  // What stands above the list can change its height at any time
  useLayoutEffect(() => {
    if (!list || !scroller) return;
    const top = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    setScrollMargin(Math.round(top + scroller.scrollTop));
  });

  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    getItemKey: useCallback((index: number) => rows[index]?.key ?? index, [rows]),
    estimateSize: (index) => heightOf(rows[index] as Row),
    rangeExtractor: (range) =>
      shownRows(list, range, keep && rows.flatMap((row, index) => (keep(row) ? index : []))),
    overscan: measured ? 6 : 12,
    scrollMargin,
  });

  return (
    <div ref={setList} {...props} style={{ position: 'relative', height: virtualizer.getTotalSize() }}>
      {list && scroller && useChosen && <ChosenRow {...{ rows, useChosen, list, virtualizer }} />}
      {virtualizer.getVirtualItems().map(({ key, index, start, size }) => (
        <div
          key={key}
          ref={measured ? virtualizer.measureElement : undefined}
          data-index={index}
          role="none"
          className="absolute inset-x-0"
          style={{ top: start - scrollMargin, height: measured ? undefined : size }}
        >
          {children(rows[index] as Row)}
        </div>
      ))}
    </div>
  );
}
