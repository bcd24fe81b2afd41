import { useEffect, useMemo } from 'react';
import { createStore, useStore } from 'zustand';
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import type { LabelListFilters, LabelNotesPage } from '../../../shared/bridge/labelRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import { NOTE_PAGE_SIZE, type NoteListEvent, toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { bridge } from '../../bridge/index.ts';
import { subscribeNoteEvents } from '../../notes/store/index.ts';
import { useLabelStore } from '../labelStore.ts';

const EMPTY: LabelNotesPage = { items: [], nextCursor: null, total: 0 };
const LONGEST_RELOAD = 500;

function withEvent(page: LabelNotesPage, event: NoteListEvent): LabelNotesPage {
  if (event.type === 'updated') {
    const note = toNoteListItem(event.note);
    return {
      ...page,
      items: page.items.map((row) => (row.id === note.id ? { ...note, link: row.link } : row)),
    };
  }
  if (event.type !== 'deleted' || !page.items.some(({ id }) => id === event.id)) return page;
  return {
    ...page,
    items: page.items.filter(({ id }) => id !== event.id),
    total: Math.max(0, page.total - 1),
  };
}

function createLabelList(labelId: number, filters: LabelListFilters) {
  const store = createStore<{ page: LabelNotesPage | null; loadingMore: boolean }>(() => ({
    page: null,
    loadingMore: false,
  }));
  const requests = new NewestRequest();

  /** In place, and as long as the list was. */
  async function reload(): Promise<void> {
    const isNewest = requests.begin();
    store.setState({ loadingMore: false });
    const limit = clamp(store.getState().page?.items.length ?? 0, NOTE_PAGE_SIZE, LONGEST_RELOAD);
    const fresh = await bridge.getLabelNotesPage(labelId, { filters, limit }).catch(() => null);
    if (!isNewest()) return;
    // A further page that was asked for meanwhile would not join on to this one
    requests.begin();
    store.setState(({ page }) => ({ page: fresh ?? page ?? EMPTY, loadingMore: false }));
  }

  async function loadMore(): Promise<void> {
    const { page, loadingMore } = store.getState();
    if (!page?.nextCursor || loadingMore) return;
    const stillHolds = requests.join();
    store.setState({ loadingMore: true });
    const options = { filters, cursor: page.nextCursor, limit: NOTE_PAGE_SIZE };
    const next = await bridge.getLabelNotesPage(labelId, options).catch(() => null);
    if (!stillHolds()) return;
    const shown = store.getState().page?.items ?? [];
    const listed = new Set(shown.map(({ id }) => id));
    if (next)
      store.setState({
        page: { ...next, items: [...shown, ...next.items.filter(({ id }) => !listed.has(id))] },
      });
    store.setState({ loadingMore: false });
  }

  function hear(event: NoteListEvent): void {
    if (event.type === 'reset') void reload();
    else store.setState(({ page }) => ({ page: page && withEvent(page, event) }));
  }

  function follow(): () => void {
    const stops = [
      subscribeNoteEvents(hear),
      useLabelStore.subscribe((now, before) => now.version !== before.version && reload()),
    ];
    void reload();
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** Of all notes that pass the filters, loaded or not. */
  async function allIds(): Promise<number[]> {
    const { page } = store.getState();
    return page && !page.nextCursor
      ? page.items.map(({ id }) => id)
      : bridge.getLabelNoteIds(labelId, filters);
  }

  return { store, loadMore, follow, allIds };
}

/** The notes that carry a label, page by page and kept current. Its rows are null until the first page. */
export function useLabelNotesPage(labelId: number, filters: LabelListFilters) {
  const filterKey = JSON.stringify(filters);
  const { store, loadMore, follow, allIds } = useMemo(
    () => createLabelList(labelId, JSON.parse(filterKey)),
    [labelId, filterKey],
  );
  useEffect(follow, [follow]);
  const { page, loadingMore } = useStore(store);
  return {
    filterKey,
    rows: page?.items ?? null,
    total: page?.total ?? 0,
    paging: { hasMore: Boolean(page?.nextCursor), loadingMore, loadMore },
    allIds,
  };
}
