// The notes tree as one flat list: what is drawn, and what the keys walk through.
import type { LabelItem } from '../../../shared/bridge/labelRecords.ts';
import type { FolderItem, NoteListItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import { findPrivateSpace } from '../folderNames.ts';
import { type ContainerKey, folderContainerKey, spaceContainerKey } from '../store/containerKeys.ts';
import type { FixedNotesView, NoteState } from '../store/noteState.ts';

/**
 * `kind` tells the row types apart, and `key` names a row within the whole list, across all kinds.
 * Rows at the top level, such as notes at the root of a space, have no parent.
 */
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
  /**
   * Narrowed from string, so that the same key serves for the row, for its page and count, and for
   * folding it.
   */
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
  /**
   * Whose list goes on. It is kept apart from `parent`, which is empty when the list is that of a
   * space.
   */
  container: ContainerKey;
  remaining: number;
  isLoading: boolean;
}

export interface LabelsRow extends RowOf<'labels'> {
  isExpanded: boolean;
}
export interface LabelRow extends RowOf<'label'> {
  label: LabelItem;
}
/** A way to a first label. */
export interface LabelOfferRow extends RowOf<'label-offer'> {
  offer: 'create' | 'calendar';
}

type LabelSectionRow = LabelsRow | LabelRow | LabelOfferRow | RowOf<'new-label'>;

export type TreeRow = ViewRow | LabelSectionRow | SpaceRow | FolderRow | NewFolderRow | NoteRow | MoreRow;

export type TreeFacts = Pick<
  NoteState,
  'spaces' | 'folders' | 'counts' | 'containers' | 'expandedContainers' | 'viewCounts'
>;

/**
 * The prefixes keep note 1 and label 1 apart as n:1 and l:1 in the one list.
 */
export const noteRowKey = (noteId: number): string => `n:${noteId}`;
export const labelRowKey = (labelId: number): string => `l:${labelId}`;
export const LABELS_KEY = 'labels';

export const isHeading = ({ kind }: TreeRow): boolean => kind === 'space' || kind === 'labels';

/** The arrow keys pass over headings and fields. */
export const isStop = (row: TreeRow): boolean =>
  !isHeading(row) && row.kind !== 'new-folder' && row.kind !== 'new-label';

export function labelSectionRows(
  labels: readonly LabelItem[],
  { isOpen, isNaming }: { isOpen: boolean; isNaming: boolean },
): TreeRow[] {
  const heading: TreeRow = { kind: 'labels', key: LABELS_KEY, isExpanded: isOpen };
  // A folded section is its heading alone, even if a label is being named.
  if (!isOpen) return [heading];
  const listed = labels.map((label): TreeRow => ({ kind: 'label', key: labelRowKey(label.id), label }));
  // While a first label is being named, the field stands in for the offers, which would lead to
  // the same end.
  if (isNaming) return [heading, ...listed, { kind: 'new-label', key: 'new-label' }];
  const offerRow = (offer: LabelOfferRow['offer']): TreeRow => ({
    kind: 'label-offer',
    key: `o:${offer}`,
    offer,
  });
  // The two offers fill the section as long as there is no label at all.
  return [heading, ...(listed.length > 0 ? listed : [offerRow('create'), offerRow('calendar')])];
}

function contentRows(
  { containers, counts }: TreeFacts,
  container: ContainerKey,
  parent?: ContainerKey,
): TreeRow[] {
  const page = containers[container];
  // A container can be unfolded before its page has come; until then it adds no rows.
  if (!page) return [];
  const notes = page.items.map((note): TreeRow => ({ kind: 'note', key: noteRowKey(note.id), note, parent }));
  // With 13 counted and 1 loaded, 12 remain. Counts and pages are read separately, so the
  // difference can be zero or negative for a while; the row is then left out, as it is when no
  // cursor points to a further page.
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
  // The key goes in twice, as the container to list and as the parent of its rows, which lets the
  // outward arrow lead from a note back to its folder.
  return isExpanded ? [row, ...contentRows(facts, key, key)] : [row];
}

function spaceRows(facts: TreeFacts, space: SpaceItem, isNamingFolder: boolean): TreeRow[] {
  const key = spaceContainerKey(space.id);
  const isExpanded = facts.expandedContainers.has(key);
  const heading: TreeRow = { kind: 'space', key, space, isExpanded };
  if (!isExpanded) return [heading];
  // The order here is the order on screen and under the arrow keys: folders with their contents,
  // the field for a new folder, then the notes at the root. These get no parent.
  return [
    heading,
    ...facts.folders
      .filter(({ space_id }) => space_id === space.id)
      .flatMap((folder) => folderRows(facts, folder)),
    ...(isNamingFolder ? [{ kind: 'new-folder', key: 'new-folder', space } as const] : []),
    ...contentRows(facts, key),
  ];
}

/**
 * Builds the list anew from the facts and changes none of them. The rows of the label section come
 * ready-made and are put in between the fixed views and the space.
 */
export function buildTreeRows(
  facts: TreeFacts,
  isNamingFolder = false,
  labelRows: readonly TreeRow[] = [],
): TreeRow[] {
  const { meetings, notes, deleted } = facts.viewCounts;
  const view = (name: FixedNotesView, count: number): TreeRow => ({
    kind: 'view',
    key: `v:${name}`,
    view: name,
    count,
  });
  // One space is drawn, the one found here. Folders that belong to another do not appear, and
  // without such a space the list ends after the labels.
  const space = findPrivateSpace(facts.spaces);
  return [
    view('meetings', meetings),
    view('notes', notes),
    view('trash', deleted),
    ...labelRows,
    ...(space ? spaceRows(facts, space, isNamingFolder) : []),
  ];
}
