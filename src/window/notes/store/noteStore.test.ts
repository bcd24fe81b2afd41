import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import { delay } from '../../../shared/async/delay.ts';
import type { FolderItem, NoteItem, NotesPageQuery, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { noteMatchesQuery, toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';

let store: typeof import('./index.ts');
let service: ReturnType<typeof fakeService>;
let notes: NoteItem[];
let folders: FolderItem[];
/** Answers wait for it, with what was true when they were asked for. */
let slowness: Promise<void> | undefined;

const folder = (id: number, name: string) =>
  ({ id, name, space_id: 1, is_default: id === 1 ? 1 : 0 }) as FolderItem;
const slowly = async <Answer>(answer: Answer) => Promise.resolve(slowness).then(() => answer);

function pageOf({ cursor, limit = 100, ...query }: NotesPageQuery) {
  const all = notes
    .map(toNoteListItem)
    .filter((note) => noteMatchesQuery(query, note))
    .reverse();
  const rest = all.filter(({ id }) => !cursor || id < cursor.id);
  const last = rest.length > limit ? rest[limit - 1] : undefined;
  return {
    items: rest.slice(0, limit),
    total: all.length,
    nextCursor: last ? { id: last.id, when: last.sort_when } : null,
  };
}

beforeEach(async () => {
  localStorage.clear();
  vi.resetModules();
  slowness = undefined;
  folders = [folder(2, 'Work'), folder(1, 'Personal')];
  notes = Array.from({ length: 125 }, (_, index) =>
    madeNote({ id: index + 1, folder_id: index < 5 ? 1 : 2 }),
  );
  service = fakeService({
    getSpaces: () => [{ id: 1, kind: 'private' } as SpaceItem],
    getFolders: () => folders,
    getFolderNoteCounts: () => [],
    getNoteViewCounts: () => ({ meetings: 0, notes: notes.length, deleted: 0 }),
    getNotesPage: (query) => slowly(pageOf(query)),
    getNote: (id) => slowly(notes.find((note) => note.id === id) ?? null),
  });
  store = await import('./index.ts');
});
afterEach(() => service.stop());

const idsIn = (key: 'f:1' | 'f:2') => store.getContainerNotes(key).map(({ id }) => id);
const shown = () => ({
  folderId: store.getNoteState().activeContext?.folderId,
  noteId: store.getActiveNoteId(),
});

test('opens the newest personal note at first, but a folder that the user chose as the folder', async () => {
  await store.loadNoteTree();
  expect(shown()).toEqual({ folderId: 1, noteId: 5 });
  store.openContainer(1, 2);
  await store.loadNoteTree();
  expect(shown()).toEqual({ folderId: 2, noteId: null });
  expect(localStorage.getItem('notesTree.expanded')).toBe('["s:1","f:1","f:2"]');
});

test('remembers a folder that was asked for before any was known', async () => {
  store.openFolderById(2);
  await store.loadNoteTree();
  expect(shown().folderId).toBe(2);
});

test('a moved note changes its list and stays open; a deleted one hands the selection on', async () => {
  await store.loadNoteTree();
  await store.ensureContainerLoaded('f:2');
  service.push('onNoteUpdated', madeNote({ id: 5, folder_id: 2, updated_at: '2025-01-01 00:00:00' }));
  expect([idsIn('f:1'), idsIn('f:2')[0], shown().noteId]).toEqual([[4, 3, 2, 1], 5, 5]);
  store.setActiveNoteId(2);
  const selections = [2, 1, 3, 4].map((id) => {
    service.push('onNoteDeleted', { id });
    return shown().noteId;
  });
  expect(selections).toEqual([1, 3, 4, null]);
});

test('a note that is written in moves up in its list only once another one is opened', async () => {
  await store.loadNoteTree();
  store.setActiveNoteId(2);
  service.push('onNoteUpdated', madeNote({ id: 2, folder_id: 1, updated_at: '2030-01-01 00:00:00' }));
  expect(idsIn('f:1')).toEqual([5, 4, 3, 2, 1]);
  store.setActiveNoteId(4);
  expect(idsIn('f:1')).toEqual([2, 5, 4, 3, 1]);
});

test('late answers bring back neither a deleted note nor the note that was open before', async () => {
  await store.loadNoteTree();
  await store.ensureContainerLoaded('f:2');
  const late = deferred<void>();
  slowness = late.promise;
  const more = store.loadMoreContainer('f:2');
  store.setActiveNoteId(1);
  service.push('onNoteDeleted', { id: 10 });
  slowness = undefined;
  store.setActiveNoteId(2);
  await vi.waitUntil(() => store.getNoteState().activeNote);
  late.resolve();
  await more;
  expect([idsIn('f:2').length, idsIn('f:2').includes(10), store.getNoteState().activeNote?.id]).toEqual([
    119,
    false,
    2,
  ]);
});

test('a further page of a folder comes after a first page that loads anew meanwhile, and leaves no gap', async () => {
  notes = Array.from({ length: 350 }, (_, index) => madeNote({ id: index + 1, folder_id: 1 }));
  await store.loadNoteTree();
  await store.ensureContainerLoaded('f:1');
  await store.loadMoreContainer('f:1');
  const { loadContainerPage } = await import('./containers.ts');
  for (const isAskedFirst of [true, false]) {
    const late = deferred<void>();
    slowness = late.promise;
    const askedFirst = isAskedFirst && store.loadMoreContainer('f:1');
    void loadContainerPage('f:1');
    const more = askedFirst || store.loadMoreContainer('f:1');
    late.resolve();
    await more;
    expect(idsIn('f:1')).toEqual(Array.from({ length: 200 }, (_, index) => 350 - index));
  }
});

test('a pressed note is there when the button is let go of, and as it stands by then', async () => {
  await store.loadNoteTree();
  const openPressed = async (id: number, meanwhile?: () => void) => {
    store.readPressedNote(id);
    await delay(0);
    meanwhile?.();
    store.setActiveNoteId(id);
    return store.getNoteState().activeNote?.title;
  };
  expect(await openPressed(2)).toBe(notes[1]?.title);
  const changed = madeNote({ id: 3, folder_id: 1, title: 'Changed' });
  const early = await openPressed(3, () => {
    notes[2] = changed;
    service.push('onNoteUpdated', changed);
  });
  expect(early).toBeUndefined();
  await vi.waitUntil(() => store.getNoteState().activeNote);
  expect(store.getNoteState().activeNote?.title).toBe('Changed');
});

test('a deleted folder that was open leaves the user in its space', async () => {
  await store.loadNoteTree();
  folders = [folder(2, 'Work')];
  service.push('onFolderDeleted', { id: 1 });
  expect([shown(), idsIn('f:1')]).toEqual([{ folderId: null, noteId: null }, []]);
});

test('a large download shows in the lists, and the open note stays open', async () => {
  await store.loadNoteTree();
  notes.push(madeNote({ id: 126, folder_id: 1 }));
  service.push('onManyNotesAdded');
  await vi.waitUntil(() => idsIn('f:1').includes(126));
  expect(shown().noteId).toBe(5);
});

test('notes that are restored together come back into their lists', async () => {
  await store.loadNoteTree();
  service.push('onNoteDeleted', { id: 4 });
  expect(idsIn('f:1')).not.toContain(4);
  service.push('onManyNotesAdded');
  await vi.waitUntil(() => idsIn('f:1').includes(4));
});

test('a paged list asks once for each page, and follows what happens to its notes', async () => {
  const { usePagedNotes } = await import('../usePagedNotes.ts');
  const { result, rerender } = renderHook(() => usePagedNotes({ kind: 'note' }));
  await vi.waitUntil(() => result.current.items);
  rerender();
  await act(() => Promise.all([result.current.loadMore(), result.current.loadMore()]));
  expect(service.calls.filter(([member]) => member === 'getNotesPage')).toHaveLength(2);
  act(() => service.push('onNoteUpdated', madeNote({ id: 125, note_type: 'meeting' })));
  expect([result.current.items?.length, result.current.total, result.current.hasMore]).toEqual([
    124,
    124,
    false,
  ]);
});

test('a paged list shows notes again that were restored together', async () => {
  const { usePagedNotes } = await import('../usePagedNotes.ts');
  const { result } = renderHook(() => usePagedNotes({ kind: 'note' }));
  const hasNewest = () => result.current.items?.some(({ id }) => id === 125);
  await vi.waitUntil(hasNewest);
  act(() => service.push('onNoteDeleted', { id: 125 }));
  expect(hasNewest()).toBe(false);
  act(() => service.push('onManyNotesAdded'));
  await vi.waitUntil(hasNewest);
});

test('a further page that is asked for while a paged list loads anew comes after it, and leaves no gap', async () => {
  const { usePagedNotes } = await import('../usePagedNotes.ts');
  notes = Array.from({ length: 350 }, (_, index) => madeNote({ id: index + 1, folder_id: 1 }));
  const { result } = renderHook(() => usePagedNotes({ kind: 'note' }));
  const ids = () => result.current.items?.map(({ id }) => id) ?? [];
  await vi.waitUntil(() => result.current.items);
  await act(async () => result.current.loadMore());
  expect(ids()).toHaveLength(200);
  const late = deferred<void>();
  slowness = late.promise;
  act(() => service.push('onFolderDeleted', { id: 9 }));
  await act(async () => {
    const more = result.current.loadMore();
    late.resolve();
    await more;
  });
  // Nobody asks for it again: its reader is at the end of the list already
  await vi.waitFor(() => expect(ids()).toHaveLength(300));
  await act(async () => result.current.loadMore());
  expect(ids()).toEqual(Array.from({ length: 350 }, (_, index) => 350 - index));
});
