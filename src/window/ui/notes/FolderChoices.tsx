import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { folderDisplayName } from '../../notes/folderNames.ts';
import { useFolders } from '../../notes/store/index.ts';
import { Input, NameInput } from '../kit/controls/index.ts';
import { CheckIcon, PlusIcon } from '../kit/icons/index.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../kit/menus/index.ts';

const SEARCH_ABOVE = 5;

interface FolderChoicesProps {
  note: Pick<NoteItem, 'space_id' | 'folder_id'>;
  onChoose(folderId: number): void;
  onCreate(name: string): void;
}

/** The rows of a menu that asks where a note is to go. */
export function FolderChoices({ note, onChoose, onCreate }: FolderChoicesProps) {
  const { t } = useTranslation();
  const [search, setSearch] = useState('');
  const [isNaming, setIsNaming] = useState(false);
  const folders = useFolders()
    .filter(({ space_id }) => space_id === note.space_id)
    .map((folder) => ({ id: folder.id, name: folderDisplayName(folder, t) }));
  const found = folders.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()));
  return (
    <>
      {folders.length > SEARCH_ABOVE && (
        <Input
          value={search}
          aria-label={t('notes.context.searchFolders')}
          placeholder={t('notes.context.searchFolders')}
          className="mb-1 h-7.5"
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={(event) => event.stopPropagation()}
        />
      )}
      <div className="kit-scroll max-h-64">
        {found.map(({ id, name }) => (
          <DropdownMenuItem key={id} disabled={id === note.folder_id} onSelect={() => onChoose(id)}>
            <bdi className="truncate">{name}</bdi>
            {id === note.folder_id && <CheckIcon size={14} className="kit-row-end" />}
          </DropdownMenuItem>
        ))}
      </div>
      {found.length === 0 && (
        <p className="px-2.5 py-1.5 text-muted-foreground">{t('notes.context.noResults')}</p>
      )}
      <DropdownMenuSeparator />
      {isNaming ? (
        <NameInput
          aria-label={t('notes.folders.folderName')}
          placeholder={t('notes.folders.folderName')}
          className="h-7.5"
          // A menu takes the focus wherever the pointer moves
          onBlur={undefined}
          onDone={(name) => {
            setIsNaming(false);
            if (name) onCreate(name);
          }}
        />
      ) : (
        <DropdownMenuItem
          onSelect={(event) => {
            event.preventDefault();
            setIsNaming(true);
          }}
        >
          <PlusIcon size={15} />
          {t('notes.context.newFolder')}
        </DropdownMenuItem>
      )}
    </>
  );
}
