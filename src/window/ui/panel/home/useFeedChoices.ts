import { useEffect, useEffectEvent, useState } from 'react';
import type { TranscriptionItem } from '../../../../shared/bridge/history.ts';
import { HOME_FEED_FILTERS, type HomeFeedFilter } from '../../../../shared/home/index.ts';
import { loadFoundDictation, useTranscriptionHistory } from '../../../home/transcriptionHistoryStore.ts';
import { inBackground } from '../../../inBackground.ts';
import { dictationShown, usePanelStore } from '../../../panel/panelNavigation.ts';
import { readPreference, writePreference } from '../../../preferences.ts';
import { isFocusFree } from '../../kit/keys/freeFocus.ts';
import { dictationElementId } from './DictationItem.tsx';

const FILTER = 'orvane.home.filter';
const LAST_SEEN = 'orvane.home.lastSeenAt';
const HIGHLIGHT_MS = 1600;
const LONGEST_WAIT_MS = 5000;

const hasDictation = (
  { transcriptions }: { transcriptions: readonly TranscriptionItem[] },
  wanted: number | null,
) => transcriptions.some(({ id }) => id === wanted);

export type FeedChoices = ReturnType<typeof useFeedChoices>;

/** What the feed shows, what is new in it, and the dictation that was chosen on the ribbon. */
export function useFeedChoices() {
  const [filter, showFilter] = useState(
    () => HOME_FEED_FILTERS.find((known) => known === readPreference(FILTER)) ?? 'all',
  );
  const [lastSeenAt] = useState(() => Number(readPreference(LAST_SEEN)) || 0);
  const [highlight, setHighlight] = useState<{ id: number } | null>(null);

  useEffect(() => {
    const see = () => writePreference(LAST_SEEN, Date.now());
    see();
    return see;
  }, []);

  useEffect(() => {
    if (!highlight) return;
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth';
    const way = new AbortController();
    let timer = setTimeout(() => setHighlight(null), LONGEST_WAIT_MS);
    // A row that was out of sight takes its place first, and the page may still be on its way
    function show(id: number): void {
      const row = document.getElementById(dictationElementId(id));
      if (!row) {
        frame = requestAnimationFrame(() => show(id));
        return;
      }
      // Whoever has found it by keys goes on there
      if (isFocusFree()) row.querySelector('button')?.focus({ preventScroll: true });
      row.scrollIntoView({ block: 'center', behavior });
      // Rows that are drawn on the way take their true height, which stops it there
      const arrive = () => row.scrollIntoView({ block: 'center' });
      document.addEventListener('scrollend', arrive, { capture: true, once: true, signal: way.signal });
      clearTimeout(timer);
      timer = setTimeout(() => setHighlight(null), HIGHLIGHT_MS);
    }
    let frame = requestAnimationFrame(() => show(highlight.id));
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
      way.abort();
    };
  }, [highlight]);

  const wantedId = usePanelStore(({ wantedDictationId }) => wantedDictationId);
  const isThere = useTranscriptionHistory((history) => hasDictation(history, wantedId));
  const select = useEffectEvent(selectDictation);
  useEffect(() => {
    if (wantedId === null) return;
    if (isThere) {
      select(wantedId);
      return dictationShown();
    }
    // Among notes it would stand behind those that are not loaded yet
    showFilter('dictation');
    const load = loadFoundDictation(wantedId);
    inBackground(
      load.then((isFound) => isFound || dictationShown()),
      'Failed to load notes',
      'panel',
    );
  }, [wantedId, isThere]);

  function setFilter(chosen: HomeFeedFilter): void {
    writePreference(FILTER, chosen);
    showFilter(chosen);
  }
  function selectDictation(id: number): void {
    if (filter === 'meetings') setFilter('all');
    setHighlight({ id });
  }
  return { filter, setFilter, lastSeenAt, highlightedId: highlight?.id, selectDictation };
}
