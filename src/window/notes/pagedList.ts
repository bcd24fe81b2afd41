import { useEffect } from 'react';
import { createStore, useStore } from 'zustand';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { NoteCursor, NoteListItem } from '../../shared/bridge/noteRecords.ts';
import { clamp } from '../../shared/clamp.ts';
import {
  appendNotePage,
  NOTE_PAGE_SIZE,
  type NoteChange,
  type NoteListEvent,
} from '../../shared/notes/notePaging.ts';
import { deletedNoteIds, subscribeNoteEvents } from './store/index.ts';

export interface Paging {
  hasMore: boolean;
  loadingMore: boolean;
  loadMore(): void;
}

interface Page<Row> {
  items: Row[];
  nextCursor: NoteCursor | null;
  total: number;
}

const LONGEST_RELOAD = 500;

/** Notes that the store does not hold, loaded page by page and kept current. There is no page until the first has come. */
export function createPagedList<Row extends NoteListItem>(
  ask: (cursor: NoteCursor | null, limit: number) => Promise<Page<Row>>,
  change: (page: Page<Row>, event: NoteChange) => Page<Row>,
) {
  const store = createStore<{ page: Page<Row> | null; loadingMore: boolean }>(() => ({
    page: null,
    loadingMore: false,
  }));
  const requests = new NewestRequest();
  /** A further page is asked for once, as its reader comes to the end of the list. */
  let isMoreWanted = false;

  const append = (loaded: Row[], next: Page<Row>): Page<Row> => ({
    ...next,
    items: appendNotePage(loaded, next.items, deletedNoteIds),
  });

  /** In place, and as long as the list was. */
  async function reload(): Promise<void> {
    const isNewest = requests.begin();
    store.setState({ loadingMore: false });
    const limit = clamp(store.getState().page?.items.length ?? 0, NOTE_PAGE_SIZE, LONGEST_RELOAD);
    const fresh = await ask(null, limit).catch(() => null);
    if (!isNewest()) return;
    // A further page that was asked for meanwhile would not join on to this one
    requests.begin();
    store.setState(({ page }) => ({
      page: fresh ? append([], fresh) : (page ?? { items: [], nextCursor: null, total: 0 }),
      loadingMore: false,
    }));
    if (isMoreWanted) void loadMore();
  }

  async function loadMore(): Promise<void> {
    const { page, loadingMore } = store.getState();
    if (!page?.nextCursor || loadingMore) return;
    const stillHolds = requests.join();
    store.setState({ loadingMore: true });
    isMoreWanted = true;
    const next = await ask(page.nextCursor, NOTE_PAGE_SIZE).catch(() => null);
    if (!stillHolds()) return;
    isMoreWanted = false;
    store.setState(({ page }) => ({
      page: next && page ? append(page.items, next) : page,
      loadingMore: false,
    }));
  }

  function hear(event: NoteListEvent): void {
    if (event.type === 'reset') void reload();
    else store.setState(({ page }) => ({ page: page && change(page, event) }));
  }

  /** `stopToo` ends what else the list hears of. */
  function follow(stopToo: () => void): () => void {
    const stop = subscribeNoteEvents(hear);
    void reload();
    return () => {
      stop();
      stopToo();
    };
  }
  return { store, reload, loadMore, follow };
}

type PagedList<Row extends NoteListItem> = Pick<
  ReturnType<typeof createPagedList<Row>>,
  'store' | 'loadMore'
> & {
  follow(): (() => void) | undefined;
};

/** The rows are null until the first page. */
export function usePagedList<Row extends NoteListItem>({ store, loadMore, follow }: PagedList<Row>) {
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
