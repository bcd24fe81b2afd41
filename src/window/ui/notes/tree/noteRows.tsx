import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { noteLabelKey } from '../../../../shared/notes/noteKind.ts';
import { bridge } from '../../../bridge/index.ts';
import { listedName } from '../../../notes/listedName.ts';
import { noteDrafts } from '../../../notes/openNoteDrafts.ts';
import { readPressedNote } from '../../../notes/store/index.ts';
import type { MoreRow, NoteRow, ViewRow } from '../../../notes/tree/treeRows.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { FolderIcon, MoreIcon, SpinnerIcon, TrashIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../kit/menus/index.ts';
import { FolderChoices } from '../FolderChoices.tsx';
import { FIXED_VIEWS, noteIconOf } from '../noteIcons.ts';
import {
  NameRow,
  RowMenu,
  type RowProps,
  ShowFileItem,
  TreeItem,
  useCountedName,
  useHasNoteFiles,
} from './TreeItem.tsx';

export function ViewItemRow({ row, tree }: RowProps<ViewRow>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { icon: ViewIcon, title } = FIXED_VIEWS[row.view];
  return (
    <TreeItem row={row} tree={tree} title={t(title)} aria-label={useCountedName(t(title), row.count)}>
      <ViewIcon size={15} />
      <span className="truncate">{t(title)}</span>
      {row.count > 0 && <span className="notes-tree-count">{row.count.toLocaleString(locale)}</span>}
    </TreeItem>
  );
}

function NoteMenu({ row: { note }, tree }: RowProps<NoteRow>) {
  const { t } = useTranslation();
  const hasFiles = useHasNoteFiles();
  const attempt = useAttempt();
  return (
    <RowMenu>
      {hasFiles && (
        <ShowFileItem onSelect={() => attempt(bridge.showNoteFile(note.id), 'notes.context.couldNotOpen')} />
      )}
      {hasFiles && <DropdownMenuSeparator />}
      <DropdownMenuSub>
        <DropdownMenuSubTrigger>
          <FolderIcon size={15} />
          {t('notes.context.moveToFolder')}
        </DropdownMenuSubTrigger>
        <DropdownMenuSubContent className="w-56">
          <FolderChoices
            note={note}
            onChoose={(folderId) =>
              tree.notes.moveNoteWithUndo(note.id, { spaceId: note.space_id, folderId })
            }
            onCreate={(name) => tree.notes.createFolderAndMove(note.id, name)}
          />
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuSeparator />
      <DropdownMenuItem className="kit-row-destructive" onSelect={() => tree.notes.deleteNote(note.id)}>
        <TrashIcon size={15} />
        {t(noteLabelKey('delete', note))}
      </DropdownMenuItem>
    </RowMenu>
  );
}

export function NoteItemRow({ row, tree }: RowProps<NoteRow>) {
  const { t } = useTranslation();
  const { note } = row;
  const NoteIcon = noteIconOf(note);
  const title = useMemo(() => listedName(note, t), [note, t]);
  if (tree.renamingKey === row.key) {
    const rename = (newTitle: string | null, by: 'key' | 'blur') => {
      tree.setRenamingKey(null);
      if (by === 'key') tree.focusRow(row.key);
      if (!newTitle || newTitle === title) return;
      noteDrafts.edit(note.id, 'title', newTitle);
      void noteDrafts.flush();
    };
    return <NameRow label={t(noteLabelKey('titlePlaceholder', note))} defaultValue={title} onDone={rename} />;
  }
  return (
    <TreeItem
      row={row}
      tree={tree}
      title={title}
      aria-label={`${t(noteLabelKey('kind', note))}: ${title}`}
      className={tree.drag.dragState.draggingNoteId === note.id ? 'opacity-40' : undefined}
      onPointerDown={() => readPressedNote(note.id)}
      {...tree.drag.noteDragHandlers({ ...note, title })}
      // In the folder that it was moved to it is another row, whose menu is closed
      actions={<NoteMenu key={note.folder_id} row={row} tree={tree} />}
    >
      <NoteIcon size={14} />
      <bdi className="truncate">{title}</bdi>
    </TreeItem>
  );
}

export function MoreItemRow({ row, tree }: RowProps<MoreRow>) {
  const { t } = useTranslation();
  return (
    <TreeItem row={row} tree={tree} aria-busy={row.isLoading} className="text-muted-foreground text-xs">
      {row.isLoading ? <SpinnerIcon size={14} className="animate-spin" /> : <MoreIcon size={14} />}
      <span className="truncate">{t('notes.list.showMore', { count: row.remaining })}</span>
    </TreeItem>
  );
}
