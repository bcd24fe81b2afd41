import type { FolderItem, SpaceItem } from '../../shared/bridge/noteRecords.ts';
import type { Translate } from '../../shared/translate.ts';

type Named = Pick<FolderItem, 'name' | 'is_default'>;

const MEETINGS_FOLDER_NAME = 'Meetings';

/** The stored names of the built-in folders never change; what the user reads is translated. */
const BUILT_IN_NAMES = new Map([
  ['Personal', 'notes.folders.defaults.personal'],
  [MEETINGS_FOLDER_NAME, 'notes.folders.defaults.meetings'],
  ['Videos', 'notes.folders.defaults.videos'],
]);

/** An import makes this folder, which the user may then rename like any other. */
const isImportFolder = (name: string): boolean => name === 'Imported';

export function folderDisplayName({ name, is_default }: Named, t: Translate): string {
  if (isImportFolder(name)) return t('notes.folders.imported');
  const key = is_default ? BUILT_IN_NAMES.get(name) : undefined;
  return key ? t(key) : name;
}

export const folderMatchesQuery = (folder: Named, t: Translate, query: string): boolean =>
  [folder.name, folderDisplayName(folder, t)].some((name) =>
    name.toLowerCase().includes(query.toLowerCase()),
  );

/** Meetings are filed in their folder, and nothing else is. */
export const takesNotes = ({ name, is_default }: Named): boolean =>
  !(is_default && name === MEETINGS_FOLDER_NAME);

export const findPersonalFolder = <Folder extends Named>(folders: readonly Folder[]): Folder | undefined =>
  folders.find(({ name, is_default }) => name === 'Personal' && is_default);

export const findVideosFolder = <Folder extends Named>(folders: readonly Folder[]): Folder | undefined =>
  folders.find(({ name }) => name === 'Videos');

export const findPrivateSpace = (spaces: readonly SpaceItem[]): SpaceItem | undefined =>
  spaces.find(({ kind }) => kind === 'private') ?? spaces[0];

export const spaceDisplayName = ({ kind, emoji, name }: SpaceItem, t: Translate): string =>
  kind === 'private' ? t('notes.spaces.personal') : [emoji, name].filter(Boolean).join(' ');
