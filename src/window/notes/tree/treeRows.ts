// The notes tree as one flat list: what is drawn, and what the keys walk through.
import type { FolderItem, NoteListItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { findPrivateSpace } from '../folderNames.ts';
import { type ContainerKey, folderContainerKey, spaceContainerKey } from '../store/containerKeys.ts';
import type { FixedNotesView, NoteState } from '../store/noteState.ts';

interface RowOf<Kind> {
  kind: Kind;
  key: string;
  /** The key of the folder that it lies in. */
  parent?: ContainerKey | undefined;
}

export interface ViewRow extends RowOf<'view'> {
  view: FixedNotesView;
  count: number;
}
export interface SpaceRow extends RowOf<'space'> {
  key: ContainerKey;
  space: SpaceItem;
  isExpanded: boolean;
}
export interface FolderRow extends RowOf<'folder'> {
  key: ContainerKey;
  folder: FolderItem;
  count: number;
  isExpanded: boolean;
}
export interface NewFolderRow extends RowOf<'new-folder'> {
  space: SpaceItem;
}
export interface NoteRow extends RowOf<'note'> {
  note: NoteListItem;
}
export interface MoreRow extends RowOf<'more'> {
  container: ContainerKey;
  remaining: number;
  isLoading: boolean;
}

export type TreeRow = ViewRow | SpaceRow | FolderRow | NewFolderRow | NoteRow | MoreRow;

export type TreeFacts = Pick<
  NoteState,
  'spaces' | 'folders' | 'counts' | 'containers' | 'expandedContainers' | 'viewCounts'
>;

export const noteRowKey = (noteId: number): string => `n:${noteId}`;

/** The arrow keys pass over headings and fields. */
export const isStop = ({ kind }: TreeRow): boolean => kind !== 'space' && kind !== 'new-folder';

function contentRows(
  { containers, counts }: TreeFacts,
  container: ContainerKey,
  parent?: ContainerKey,
): TreeRow[] {
  const page = containers[container];
  if (!page) return [];
  const notes = page.items.map((note): TreeRow => ({ kind: 'note', key: noteRowKey(note.id), note, parent }));
  const remaining = (counts[container] ?? 0) - notes.length;
  if (!page.nextCursor || remaining <= 0) return notes;
  return [
    ...notes,
    { kind: 'more', key: `m:${container}`, container, remaining, isLoading: page.loadingMore, parent },
  ];
}

function folderRows(facts: TreeFacts, folder: FolderItem): TreeRow[] {
  const key = folderContainerKey(folder.id);
  const isExpanded = facts.expandedContainers.has(key);
  const row: TreeRow = { kind: 'folder', key, folder, count: facts.counts[key] ?? 0, isExpanded };
  return isExpanded ? [row, ...contentRows(facts, key, key)] : [row];
}

function spaceRows(facts: TreeFacts, space: SpaceItem, isNamingFolder: boolean): TreeRow[] {
  const key = spaceContainerKey(space.id);
  const isExpanded = facts.expandedContainers.has(key);
  const heading: TreeRow = { kind: 'space', key, space, isExpanded };
  if (!isExpanded) return [heading];
  return [
    heading,
    ...facts.folders
      .filter(({ space_id }) => space_id === space.id)
      .flatMap((folder) => folderRows(facts, folder)),
    ...(isNamingFolder ? [{ kind: 'new-folder', key: 'new-folder', space } as const] : []),
    ...contentRows(facts, key),
  ];
}

export function buildTreeRows(facts: TreeFacts, isNamingFolder = false): TreeRow[] {
  const { meetings, notes, deleted } = facts.viewCounts;
  const view = (name: FixedNotesView, count: number): TreeRow => ({
    kind: 'view',
    key: `v:${name}`,
    view: name,
    count,
  });
  const space = findPrivateSpace(facts.spaces);
  return [
    view('meetings', meetings),
    view('notes', notes),
    view('trash', deleted),
    ...(space ? spaceRows(facts, space, isNamingFolder) : []),
  ];
}
