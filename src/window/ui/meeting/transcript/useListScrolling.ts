import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { TranscriptSearch } from '../../../meetings/note/useNoteFind.ts';
import type { ScrollRequest } from '../../../meetings/note/useNoteTabs.ts';

interface ScrollWishes {
  scroller: { ref: RefObject<HTMLElement | null> };
  scrollRequest?: ScrollRequest | null;
  search?: TranscriptSearch;
  playingTurnId?: string;
  audioPlaying?: boolean;
}

const FLASH_MS = 1600;
const READER_KEEPS_PLACE_MS = 4000;
const SCROLL_KEYS = ['PageUp', 'PageDown', 'Home', 'End', 'ArrowUp', 'ArrowDown'];

function followGestures(element: HTMLElement, onGesture: () => void): () => void {
  const listening = new AbortController();
  const options = { signal: listening.signal, passive: true };
  element.addEventListener('wheel', onGesture, options);
  element.addEventListener('touchmove', onGesture, options);
  element.addEventListener('keydown', ({ key }) => SCROLL_KEYS.includes(key) && onGesture(), options);
  // On its scrollbar
  element.addEventListener('pointerdown', ({ target }) => target === element && onGesture(), options);
  return () => listening.abort();
}

/**
 * Brings to the middle of the list what was asked for, what was found and what is being played. The last gives way
 * to the others and to the reader. Answers the turn that is ringed.
 */
export function useListScrolling(
  { scroller: { ref }, scrollRequest, search, playingTurnId, audioPlaying }: ScrollWishes,
  itemOfTurn: ReadonlyMap<string, number>,
  centre: (item: number, behavior: 'auto' | 'smooth') => void,
): string | undefined {
  const readerMovedAt = useRef(0);
  const [prefersStillness] = useState(() => matchMedia('(prefers-reduced-motion: reduce)').matches);
  const [flashed, setFlashed] = useState<ScrollRequest>();

  const jumpTo = useEffectEvent((turnId: string) => {
    const item = itemOfTurn.get(turnId);
    if (item === undefined) return;
    readerMovedAt.current = Date.now();
    centre(item, 'auto');
  });
  const follow = useEffectEvent((turnId: string) => {
    const item = itemOfTurn.get(turnId);
    // A row that scrolls away takes its open popover along
    const isNaming = ref.current?.querySelector('[data-state="open"]');
    if (item === undefined || isNaming || Date.now() - readerMovedAt.current < READER_KEEPS_PLACE_MS) return;
    centre(item, prefersStillness ? 'auto' : 'smooth');
  });

  useEffect(() => {
    if (!ref.current) return;
    return followGestures(ref.current, () => {
      readerMovedAt.current = Date.now();
    });
  }, [ref]);

  useEffect(() => {
    if (!scrollRequest) return;
    jumpTo(scrollRequest.turnId);
    if (scrollRequest.flash) setFlashed(scrollRequest);
  }, [scrollRequest]);

  useEffect(() => {
    if (!flashed) return;
    const timer = setTimeout(setFlashed, FLASH_MS, undefined);
    return () => clearTimeout(timer);
  }, [flashed]);

  const { currentTurnId, activeMatch, query } = search ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: another match may lie in the same turn
  useEffect(() => {
    if (currentTurnId) jumpTo(currentTurnId);
  }, [currentTurnId, activeMatch, query]);

  useEffect(() => {
    if (audioPlaying && playingTurnId) follow(playingTurnId);
  }, [audioPlaying, playingTurnId]);

  return flashed?.turnId;
}
