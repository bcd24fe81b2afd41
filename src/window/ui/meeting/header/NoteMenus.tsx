import { Fragment, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteItem } from '../../../../shared/bridge/noteRecords.ts';
import { useFolders } from '../../../notes/store/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button, IconButton } from '../../kit/controls/index.ts';
import { DownloadTrayIcon, FolderIcon, type Icon, MoreIcon, UsersIcon } from '../../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/menus/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { FolderChoices } from '../../notes/FolderChoices.tsx';

export interface MenuEntry {
  label: string;
  icon?: Icon;
  onSelect(): unknown;
  busy?: boolean;
  /** Disables it. */
  whyNot?: string;
  destructive?: boolean;
}

/** An entry that is false is left out, and so is a group without any. */
export type MenuGroups = ReadonlyArray<ReadonlyArray<MenuEntry | false>>;

const Entry = ({ label, icon: Sign, onSelect, busy, whyNot, destructive }: MenuEntry) => (
  <DropdownMenuItem
    title={whyNot}
    disabled={busy || whyNot !== undefined}
    className={classNames('pointer-events-auto', destructive && 'kit-row-destructive')}
    onSelect={onSelect}
  >
    {busy ? <Spinner size={15} /> : Sign && <Sign size={15} />}
    {label}
  </DropdownMenuItem>
);

function Menu({ groups, children }: { groups: MenuGroups; children: ReactNode }) {
  const shown = groups
    .map((group) => group.filter((entry) => entry !== false))
    .filter((group) => group.length > 0);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-48">
        {shown.map((group, index) => (
          <Fragment key={group[0]?.label}>
            {index > 0 && <DropdownMenuSeparator />}
            {group.map((entry) => (
              <Entry key={entry.label} {...entry} />
            ))}
          </Fragment>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

export function NoteExportMenu({ options }: { options: readonly MenuEntry[] }) {
  const { t } = useTranslation();
  return (
    <Menu groups={[options]}>
      <Button variant="ghost" size="sm">
        <DownloadTrayIcon size={14} />
        <span className="@max-xl:sr-only">{t('notes.editor.export')}</span>
      </Button>
    </Menu>
  );
}

export function NoteOverflowMenu({ groups }: { groups: MenuGroups }) {
  const { t } = useTranslation();
  return (
    <Menu groups={groups}>
      <IconButton label={t('notes.editor.moreActions')}>
        <MoreIcon size={16} />
      </IconButton>
    </Menu>
  );
}

interface NoteFolderPickerProps {
  note: NoteItem;
  folderName: string | null;
  onMoveToFolder(noteId: number, folderId: number): void;
  onCreateFolderAndMove(noteId: number, name: string): void;
}

export function NoteFolderPicker({
  note,
  folderName,
  onMoveToFolder,
  onCreateFolderAndMove,
}: NoteFolderPickerProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const isShared = useFolders().some(({ id, shared_space_id }) => id === note.folder_id && shared_space_id);
  const Sign = isShared ? UsersIcon : FolderIcon;
  function create(name: string): void {
    setOpen(false);
    onCreateFolderAndMove(note.id, name);
  }
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          className={classNames('note-fact', isShared ? 'max-w-80' : 'max-w-44')}
        >
          <Sign size={13} className="flex-none" />
          <bdi className="truncate">{folderName ?? t('notes.editor.noFolder')}</bdi>
          {isShared && <span className="flex-none font-medium">· {t('notes.sharing.othersRead')}</span>}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="w-56">
        <FolderChoices
          note={note}
          onChoose={(folderId) => onMoveToFolder(note.id, folderId)}
          onCreate={create}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
