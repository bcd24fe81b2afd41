import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { createNoteIn } from '../../../notes/createNote.ts';
import { folderDisplayName, takesNotes } from '../../../notes/folderNames.ts';
import {
  folderContainerKey,
  setContainerExpanded,
  spaceContainerKey,
  toggleContainer,
  useFolders,
} from '../../../notes/store/index.ts';
import { sharingText } from '../../../notes/tree/folderSharing.ts';
import type { FolderRow, NewFolderRow, SpaceRow } from '../../../notes/tree/treeRows.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import {
  CheckIcon,
  FolderIcon,
  FolderOpenIcon,
  LockIcon,
  NotebookIcon,
  PencilIcon,
  PlusIcon,
  TrashIcon,
  UsersIcon,
} from '../../kit/icons/index.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../../kit/menus/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';
import { SharedMark } from '../SharedMark.tsx';
import { SectionHeading } from './SectionHeading.tsx';
import {
  NameRow,
  RowButton,
  RowMenu,
  type RowProps,
  ShowFileItem,
  TreeItem,
  Twisty,
  useCountedName,
  useHasNoteFiles,
} from './TreeItem.tsx';

export function SpaceHeading({ row, tree }: RowProps<SpaceRow>) {
  const { t } = useTranslation();
  const isShared = useFolders().some((folder) => folder.space_id === row.space.id && folder.shared_space_id);
  const startFolder = () => {
    setContainerExpanded(row.key, true);
    tree.setIsNamingFolder(true);
  };
  return (
    <SectionHeading
      row={row}
      tree={tree}
      title={t(isShared ? 'sidebar.notes' : 'notes.spaces.privateSpaces')}
      icon={isShared ? NotebookIcon : LockIcon}
      onToggle={() => toggleContainer(row.key)}
      addition={t('notes.context.newFolder')}
      onAdd={startFolder}
      {...tree.drag.dropTargetHandlers({ spaceId: row.space.id, folderId: null })}
    />
  );
}

export function NewFolderItemRow({ row: { space }, tree }: RowProps<NewFolderRow>) {
  const { t } = useTranslation();
  return (
    <NameRow
      label={t('notes.folders.folderName')}
      onDone={async (name, by) => {
        tree.setIsNamingFolder(false);
        const folder = name ? await tree.folders.create(name, space.id) : undefined;
        if (by === 'key') tree.focusRow(folder ? folderContainerKey(folder.id) : spaceContainerKey(space.id));
      }}
    />
  );
}

function FolderMenu({ row: { key, folder, count }, tree }: RowProps<FolderRow>) {
  const { t } = useTranslation();
  const hasFiles = useHasNoteFiles();
  const attempt = useAttempt();
  const { canShare, canDelete, teamName: team } = tree.folders.sharingOf(folder);
  if (folder.is_default && !hasFiles) return null;
  return (
    <RowMenu>
      {hasFiles && (
        <ShowFileItem
          onSelect={() => attempt(bridge.showFolderInExplorer(folder.name), 'notes.context.couldNotOpen')}
        />
      )}
      {!folder.is_default && (
        <>
          {hasFiles && <DropdownMenuSeparator />}
          <DropdownMenuItem onSelect={() => tree.setRenamingKey(key)}>
            <PencilIcon size={15} />
            {t('notes.context.rename')}
          </DropdownMenuItem>
          {canShare && (
            <DropdownMenuItem onSelect={() => tree.folders.askToShare(folder)}>
              <UsersIcon size={15} />
              {team ? t('notes.sharing.shareWith', { team }) : t('notes.sharing.shareWithTeam')}
            </DropdownMenuItem>
          )}
          {canDelete && <DropdownMenuSeparator />}
          {canDelete && (
            <DropdownMenuItem
              className="kit-row-destructive"
              onSelect={() => tree.folders.askToDelete(folder, count)}
            >
              <TrashIcon size={15} />
              {t('notes.context.delete')}
            </DropdownMenuItem>
          )}
        </>
      )}
    </RowMenu>
  );
}

export function FolderItemRow({ row, tree }: RowProps<FolderRow>) {
  const { t } = useTranslation();
  const { key, folder, count, isExpanded } = row;
  const name = folderDisplayName(folder, t);
  const countedName = useCountedName(name, count);
  const { shared, teamName } = tree.folders.sharingOf(folder);
  const sharedText = sharingText(teamName, t);

  if (tree.renamingKey === key) {
    const rename = (newName: string | null, by: 'key' | 'blur') => {
      tree.setRenamingKey(null);
      if (by === 'key') tree.focusRow(key);
      if (newName && newName !== name) void tree.folders.rename(folder, newName);
    };
    return <NameRow label={t('notes.folders.folderName')} defaultValue={name} onDone={rename} />;
  }
  return (
    <TreeItem
      row={row}
      tree={tree}
      aria-label={countedName}
      aria-expanded={isExpanded}
      title={shared ? `${name} · ${sharedText}` : name}
      {...tree.drag.dropTargetHandlers({ spaceId: folder.space_id, folderId: folder.id, folder })}
      actions={
        <>
          {takesNotes(folder) && (
            <RowButton
              label={t('notes.list.newNote')}
              onClick={onFirstClick(() => createNoteIn(folder.space_id, folder.id))}
            >
              <PlusIcon size={14} />
            </RowButton>
          )}
          <FolderMenu row={row} tree={tree} />
        </>
      }
    >
      <Twisty
        icon={isExpanded ? FolderOpenIcon : FolderIcon}
        onClick={(event) => {
          event.stopPropagation();
          toggleContainer(key);
        }}
      />
      <bdi className="truncate">{name}</bdi>
      <SharedMark folder={folder} />
      {tree.drag.dragState.dropSuccessKey === key && <CheckIcon size={13} className="text-success" />}
    </TreeItem>
  );
}
