import { useEffect, useMemo } from 'react';
import { createStore, useStore } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { NoteCursor, NotesPage } from '../../shared/bridge/noteRecords.ts';
import {
  appendNotePage,
  applyNoteListEvent,
  NOTE_PAGE_SIZE,
  type NoteListEvent,
  type NoteListQuery,
  noteMatchesQuery,
} from '../../shared/notes/notePaging.ts';
import { bridge } from '../bridge/index.ts';
import { subscribeNoteEvents, useNoteStore } from './store/index.ts';

export interface Paging {
  hasMore: boolean;
  loadingMore: boolean;
  loadMore(): void;
}

const EMPTY: NotesPage = { items: [], nextCursor: null, total: 0 };

function createPagedList(query: NoteListQuery | null) {
  const store = createStore<{ page: NotesPage | null; loadingMore: boolean }>(() => ({
    page: null,
    loadingMore: false,
  }));
  const requests = new NewestRequest();
  const deleted = new Set<number>();
  const ask = (cursor: NoteCursor | null, limit = NOTE_PAGE_SIZE) =>
    bridge.getNotesPage({ ...query, limit, cursor }).catch(() => null);
  const change = (next: (page: NotesPage) => NotesPage) =>
    store.setState(({ page }) => ({ page: page && next(page) }));

  async function reload(): Promise<void> {
    const isNewest = requests.begin();
    store.setState({ loadingMore: false });
    const page = (await ask(null)) ?? EMPTY;
    if (isNewest()) store.setState({ page: { ...page, items: appendNotePage([], page.items, deleted) } });
  }

  async function loadMore(): Promise<void> {
    const { page, loadingMore } = store.getState();
    if (!page?.nextCursor || loadingMore) return;
    const stillHolds = requests.join();
    store.setState({ loadingMore: true });
    const next = await ask(page.nextCursor);
    if (!stillHolds()) return;
    if (next) change(({ items }) => ({ ...next, items: appendNotePage(items, next.items, deleted) }));
    store.setState({ loadingMore: false });
  }

  /** The change of a note that is not loaded cannot be counted from its event. */
  async function recount(): Promise<void> {
    const counted = await ask(null, 1);
    if (counted) change((page) => ({ ...page, total: counted.total }));
  }

  function hear(event: NoteListEvent): void {
    if (event.type === 'deleted') deleted.add(event.id);
    else if ('note' in event) deleted.delete(event.note.id);
    if (event.type === 'reset') void reload();
    else change((page) => applyNoteListEvent(page, event, (note) => noteMatchesQuery(query ?? {}, note)));
  }

  function follow(): () => void {
    const stops = [
      subscribeNoteEvents(hear),
      useNoteStore.subscribe((now, before) => now.viewsVersion !== before.viewsVersion && recount()),
    ];
    void reload();
    return () => {
      for (const stop of stops) stop();
    };
  }
  return { store, loadMore, follow: query ? follow : () => undefined };
}

/** A list that the note store does not hold, loaded page by page and kept current. Its rows are null until the first. */
export function usePagedNotes(query: NoteListQuery | null) {
  const text = JSON.stringify(query);
  const { store, loadMore, follow } = useMemo(() => createPagedList(JSON.parse(text)), [text]);
  useEffect(follow, [follow]);
  const { page, loadingMore } = useStore(store);
  return {
    items: page?.items ?? null,
    total: page?.total ?? 0,
    hasMore: Boolean(page?.nextCursor),
    loadingMore,
    loadMore,
  };
}
