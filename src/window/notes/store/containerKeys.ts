import type { NoteListItem } from '../../../shared/bridge/noteRecords.ts';

/** A folder, or without one the notes of a space that lie outside all folders. */
export interface NoteContainer {
  spaceId: number;
  folderId: number | null;
}

export type ContainerKey = `${'f' | 's'}:${number}`;

export const folderContainerKey = (folderId: number): ContainerKey => `f:${folderId}`;
export const spaceContainerKey = (spaceId: number): ContainerKey => `s:${spaceId}`;

export const containerKeyOf = ({ spaceId, folderId }: NoteContainer): ContainerKey =>
  folderId === null ? spaceContainerKey(spaceId) : folderContainerKey(folderId);

export const containerOf = (note: Pick<NoteListItem, 'space_id' | 'folder_id'>): NoteContainer => ({
  spaceId: note.space_id,
  folderId: note.folder_id,
});

export const readContainerKey = (key: ContainerKey) => ({
  isFolder: key.startsWith('f'),
  id: Number(key.slice(2)),
});
