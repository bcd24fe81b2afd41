/*
 * Checks the tree's pure parts without drawing anything: the flat row list, the meaning of keys,
 * where a note may be dropped, and the rights to a folder. One small tree is built once and shared
 * by the row and key tests, so a change to it shifts the expectations of both.
 */
import { expect, test } from 'vitest';
import type { SyncSharedStatus } from '../../../shared/bridge/accountRecords.ts';
import type { FolderItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { toNoteListItem } from '../../../shared/notes/notePaging.ts';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import { folderSharingInfo } from './folderSharing.ts';
import { type TreeKeyAction, treeKeyAction } from './treeKeys.ts';
import { buildTreeRows, type TreeRow } from './treeRows.ts';
import { acceptsNote, type DropTarget } from './useNoteDragAndDrop.ts';

/**
 * The cursor's content does not matter to the rows; that it is not null is what says there is more
 * to load.
 */
const page = (ids: number[], hasMore = false) => ({
  items: ids.map((id) => toNoteListItem(madeNote({ id }))),
  nextCursor: hasMore ? { id: 1, when: '' } : null,
  loadingMore: false,
});
/**
 * Folder 2 has a loaded page but is not unfolded, so note 21 must not turn up among the rows.
 */
const rows = buildTreeRows({
  spaces: [{ id: 1, kind: 'private' } as SpaceItem],
  folders: [1, 2].map((id) => ({ id, space_id: 1 }) as FolderItem),
  counts: { 'f:1': 13 },
  containers: { 'f:1': page([11], true), 'f:2': page([21]), 's:1': page([31, 32]) },
  expandedContainers: new Set(['s:1', 'f:1']),
  viewCounts: { meetings: 0, notes: 0, deleted: 0 },
});

test('lists what is unfolded, and how much more a folder holds', () => {
  expect(rows.map(({ key }) => key).join(' ')).toBe(
    'v:meetings v:notes v:trash s:1 f:1 n:11 m:f:1 f:2 n:31 n:32',
  );
  // Thirteen counted less the one loaded leaves 12. The space has neither a cursor nor a count, so
  // it gets no such row.
  expect(rows[6]).toMatchObject({ remaining: 12, parent: 'f:1' });
});

// Going down from the trash skips the heading s:1. In rtl the right arrow points outward, so it
// folds f:1. Deleting n:11 finds a `more` row after it and a folder before it, neither of them a
// sibling note, and the focus falls to the parent f:1.
test.each<[row: string, key: string, 'ltr' | 'rtl', TreeKeyAction | null]>([
  ['v:trash', 'ArrowDown', 'ltr', { type: 'focus', key: 'f:1' }],
  ['n:32', 'ArrowDown', 'ltr', { type: 'focus', key: undefined }],
  ['f:1', 'ArrowRight', 'ltr', { type: 'focus', key: 'n:11' }],
  ['f:1', 'ArrowRight', 'rtl', { type: 'expand', key: 'f:1', expanded: false }],
  ['f:2', 'ArrowLeft', 'rtl', { type: 'expand', key: 'f:2', expanded: true }],
  ['m:f:1', 'ArrowLeft', 'ltr', { type: 'focus', key: 'f:1' }],
  ['n:31', 'Backspace', 'ltr', null],
  ['n:11', 'Delete', 'ltr', { type: 'delete', heir: 'f:1' }],
  ['n:31', 'Delete', 'ltr', { type: 'delete', heir: 'n:32' }],
  ['n:32', 'Command+Backspace', 'ltr', { type: 'delete', heir: 'n:31' }],
])('on %s the key %s (%s) means %j', (rowKey, keys, direction, action) => {
  // 'Command+Backspace' becomes the key Backspace with metaKey set; a name without a plus leaves
  // metaKey false.
  const event = { key: keys.replace('Command+', ''), metaKey: keys.includes('+'), ctrlKey: false };
  expect(treeKeyAction(event, rows.find(({ key }) => key === rowKey) as TreeRow, rows, direction)).toEqual(
    action,
  );
});

// The last two cases share the name Meetings and differ in `is_default` alone, so the name by
// itself must not turn a note away.
test.each<[string, DropTarget, boolean]>([
  ['its own folder', { spaceId: 1, folderId: 1 }, false],
  ['the root', { spaceId: 1, folderId: null }, true],
  [
    'the built-in folder of meetings',
    { spaceId: 1, folderId: 2, folder: { name: 'Meetings', is_default: 1 } },
    false,
  ],
  [
    'a folder that is only called so',
    { spaceId: 1, folderId: 2, folder: { name: 'Meetings', is_default: 0 } },
    true,
  ],
])('a note dragged onto %s', (_where, target, isTaken) => {
  expect(acceptsNote(target, madeNote({ id: 1 }))).toBe(isTaken);
});

test.each([
  ['an own folder', 1, null, 'idle', { canShare: true, canDelete: true }],
  ['an own folder while sync is locked', 1, null, 'locked', { canShare: false, canDelete: true }],
  ['one that the user has shared', 2, 'a', 'idle', { canShare: false, canDelete: true }],
  ['one of a teammate', 3, 'b', 'idle', { canShare: false, canDelete: false }],
] as const)('rights to %s', (_what, id, shared_space_id, state, rights) => {
  // Folder 2 is listed with its own right to delete. Folder 3 is not, so the role decides, and a
  // member may not.
  const shared = { role: 'member', folders: [{ folderId: 2, canDelete: true }] } as SyncSharedStatus;
  expect(folderSharingInfo({ id, is_default: 0, shared_space_id }, { state, shared })).toMatchObject(rights);
});
