import { useMemo } from 'react';
import type { NoteCursor, NoteListItem } from '../../shared/bridge/noteRecords.ts';
import { applyNoteListEvent, type NoteListQuery, noteMatchesQuery } from '../../shared/notes/notePaging.ts';
import { bridge } from '../bridge/index.ts';
import { createPagedList, usePagedList } from './pagedList.ts';
import { useNoteStore } from './store/index.ts';

function createNoteList(query: NoteListQuery | null) {
  const ask = (cursor: NoteCursor | null, limit: number) => bridge.getNotesPage({ ...query, limit, cursor });
  const list = createPagedList<NoteListItem>(ask, (page, event) =>
    applyNoteListEvent(page, event, (note) => noteMatchesQuery(query ?? {}, note)),
  );

  /** The change of a note that is not loaded cannot be counted from its event. */
  async function recount(): Promise<void> {
    const counted = await ask(null, 1).catch(() => null);
    if (counted) list.store.setState(({ page }) => ({ page: page && { ...page, total: counted.total } }));
  }
  const follow = () =>
    list.follow(
      useNoteStore.subscribe((now, before) => now.viewsVersion !== before.viewsVersion && recount()),
    );
  return { ...list, follow: query ? follow : () => undefined };
}

/** The notes of a query, page by page. */
export function usePagedNotes(query: NoteListQuery | null) {
  const text = JSON.stringify(query);
  return usePagedList(useMemo(() => createNoteList(JSON.parse(text)), [text]));
}
