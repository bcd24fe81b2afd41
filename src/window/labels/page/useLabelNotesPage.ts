/*
 * Keeps a paged list of one label's notes in step with both note events and label changes. A note
 * event is patched into the loaded page by `withEvent`, whereas a new version of the label store
 * reloads the list, since a label write can change which notes belong in it. The hook builds a new
 * list whenever the label or the content of the filters changes.
 */
import { useMemo } from 'react';
import type { LabelListFilters, LabelListItem, LabelNotesPage } from '../../../shared/bridge/labelRecords.ts';
import { type NoteChange, toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { bridge } from '../../bridge/index.ts';
import { createPagedList, usePagedList } from '../../notes/pagedList.ts';
import { useLabelStore } from '../labelStore.ts';

/**
 * An updated note replaces its row but keeps the row's `link`, which belongs to the label and not
 * to the note. Deleting a note that is not loaded leaves the page and its total as they were.
 */
function withEvent(page: LabelNotesPage, event: NoteChange): LabelNotesPage {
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
  const list = createPagedList<LabelListItem>(
    (cursor, limit) => bridge.getLabelNotesPage(labelId, { filters, cursor, limit }),
    withEvent,
  );
  const follow = () =>
    list.follow(useLabelStore.subscribe((now, before) => now.version !== before.version && list.reload()));

  /** Of all notes that pass the filters, loaded or not. */
  async function allIds(): Promise<number[]> {
    // Without a next cursor all the notes are loaded, and their ids need no request.
    const { page } = list.store.getState();
    return page && !page.nextCursor
      ? page.items.map(({ id }) => id)
      : bridge.getLabelNoteIds(labelId, filters);
  }
  return { ...list, follow, allIds };
}

/** The notes that carry a label, page by page. */
export function useLabelNotesPage(labelId: number, filters: LabelListFilters) {
  // Compared as text, so a new filters object with equal content keeps the list and its loaded
  // pages.
  const filterKey = JSON.stringify(filters);
  const list = useMemo(() => createLabelList(labelId, JSON.parse(filterKey)), [labelId, filterKey]);
  const { items: rows, total, ...paging } = usePagedList(list);
  return { filterKey, rows, total, paging, allIds: list.allIds };
}
