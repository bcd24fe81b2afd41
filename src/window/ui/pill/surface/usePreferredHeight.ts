import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { measureSurface, SurfaceHeight, type SurfacePart } from './surfaceHeight.ts';

export interface PreferredHeightOptions {
  open: boolean;
  /** Once reached, a height is kept for as long as this holds. */
  stabilizeHeight?: boolean;
  preferredHeightCap?: number;
  /** Another key is another content: measuring starts anew. */
  measurementKey?: unknown;
  /** Another revision is told even when the height is the same. */
  measurementRevision?: unknown;
  /** Settles when the window has the height. */
  onPreferredHeightChange?(height: number, revision: unknown): unknown;
}

/** Transparent frame above and below the surface. */
const FRAME = 24;

const partOf = (element: HTMLElement): SurfacePart => ({
  height: element.getBoundingClientRect().height,
  scrollHeight: element.scrollHeight,
  isSizeSource: 'panelSizeSource' in element.dataset,
  isScrollRegion: 'panelScrollRegion' in element.dataset,
});

/** Tells how tall the surface wants to be whenever its content changes, at most once a frame. */
export function usePreferredHeight(
  surface: RefObject<HTMLElement | null>,
  options: PreferredHeightOptions,
): number | null {
  const { open, stabilizeHeight = false, preferredHeightCap, measurementKey, measurementRevision } = options;
  const latest = useRef(options);
  latest.current = options;
  const height = useRef(new SurfaceHeight(0));
  const [stableHeight, setStableHeight] = useState<number | null>(null);
  const isMeasured = open && options.onPreferredHeightChange !== undefined;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key starts anew
  useLayoutEffect(() => {
    height.current = new SurfaceHeight(preferredHeightCap ?? Math.max(0, window.innerHeight - FRAME));
    setStableHeight(null);
  }, [measurementKey, preferredHeightCap]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what starts anew is stable again
  useLayoutEffect(() => {
    height.current.setStable(stabilizeHeight);
    setStableHeight(height.current.floor);
  }, [stabilizeHeight, measurementKey, preferredHeightCap]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another key or revision is measured at once
  useLayoutEffect(() => {
    const section = surface.current;
    if (!section || !isMeasured) return;
    let frame = 0;

    const measure = async () => {
      frame = 0;
      const parts = ([...section.children] as HTMLElement[]).map(partOf);
      const measured = measureSurface(section.offsetHeight - section.clientHeight, parts);
      const current = height.current;
      const { measurementRevision: revision, onPreferredHeightChange } = latest.current;
      const wanted = current.propose(measured, revision);
      if (wanted === null) return;
      try {
        await onPreferredHeightChange?.(wanted, revision);
      } catch {
        return;
      }
      if (!section.isConnected || current !== height.current) return;
      current.reach(wanted);
      setStableHeight(current.floor);
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(() => void measure());
    };

    const sizes = new ResizeObserver(schedule);
    const watchSizes = () => {
      sizes.observe(section);
      for (const child of section.children) sizes.observe(child);
    };
    const content = new MutationObserver(() => {
      watchSizes();
      schedule();
    });
    watchSizes();
    content.observe(section, { childList: true, subtree: true, characterData: true });
    schedule();
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      content.disconnect();
    };
  }, [isMeasured, stabilizeHeight, measurementKey, measurementRevision]);

  return stableHeight;
}
