/*
 * Lists the folders of the note's own space, narrows them by a search and offers a new folder as
 * the last row. The search text does three things: it filters the rows, decides which one Enter
 * takes, and is the first value of a new folder's name. The focus moves between the search field
 * and the rows, which are found in the DOM by their roles, starting from the field. The choice
 * itself is left to the two callbacks.
 */
import { type KeyboardEvent as KeyPress, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { folderDisplayName } from '../../notes/folderNames.ts';
import { useFolders } from '../../notes/store/index.ts';
import { Input, NameInput } from '../kit/controls/index.ts';
import { CheckIcon, PlusIcon } from '../kit/icons/index.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '../kit/menus/index.ts';
import { SharedMark } from './SharedMark.tsx';

/**
 * Counted within the space: five folders show no search field, six do.
 */
const SEARCH_ABOVE = 5;

/**
 * The menu element belongs to whoever draws these rows, so it is looked up from the field. Without
 * a field the result is undefined, and what builds on it does nothing.
 */
const menuOf = (field: RefObject<HTMLElement | null>) => field.current?.closest('[role=menu]');
/** Where nothing was found, that is the one for a new folder. */
const firstRow = (field: RefObject<HTMLElement | null>) =>
  menuOf(field)?.querySelector<HTMLElement>('[role=menuitem]:not([data-disabled])');

/** A menu has the focus, and would choose the folder that begins with a typed letter. */
function useTypedSearch(field: RefObject<HTMLElement | null>): void {
  // Listens in the capture phase, because the key has to be taken before the menu's own handler
  // sees it.
  useEffect(() => {
    const menu = menuOf(field);
    const take = (event: Event) => {
      const { key, target, ctrlKey, metaKey, altKey } = event as KeyboardEvent;
      // Named keys such as "Enter" or "ArrowDown" are longer than one character and stay with the
      // menu, as do the space and shortcuts. What is typed in an input is already where it
      // belongs.
      if (key.length > 1 || key === ' ' || ctrlKey || metaKey || altKey || target instanceof HTMLInputElement)
        return;
      // Only the propagation is stopped. With `preventDefault` the letter would not reach the
      // field.
      event.stopPropagation();
      // The letter itself goes to what has the focus now
      field.current?.focus();
    };
    menu?.addEventListener('keydown', take, true);
    return () => menu?.removeEventListener('keydown', take, true);
  }, [field]);
}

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
  const field = useRef<HTMLInputElement>(null);
  useTypedSearch(field);
  const folders = useFolders()
    .filter(({ space_id }) => space_id === note.space_id)
    .map((folder) => ({ folder, id: folder.id, name: folderDisplayName(folder, t) }));
  // While this is empty each folder matches, as `includes('')` is true.
  const wanted = search.trim().toLowerCase();
  const found = folders.filter(({ name }) => name.toLowerCase().includes(wanted));
  // The note's own folder is passed over, since its row is disabled. If "work" finds "Work", where
  // the note is, and "Workshop", Enter takes "Workshop". This is also the first enabled row, so
  // the highlighted row and the one that `firstRow` clicks are the same.
  const chosenByEnter = wanted && found.find(({ id }) => id !== note.folder_id);
  // Enter clicks the row itself, so it takes the same path as the pointer. With no match at all
  // that row is the one for a new folder, and naming begins with the search text filled in. If the
  // only match is the note's own folder, Enter does nothing.
  function followKey(event: KeyPress): void {
    // The menu around the field would otherwise treat typed letters and arrows as its own.
    event.stopPropagation();
    // This Enter confirms a word in an input method and is no choice yet.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'ArrowDown') firstRow(field)?.focus();
    // Not into the first folder while nothing is typed, and no second one of the name that the note's own has
    if (event.key === 'Enter' && (chosenByEnter || found.length === 0)) firstRow(field)?.click();
  }
  return (
    <>
      {folders.length > SEARCH_ABOVE && (
        <Input
          ref={field}
          value={search}
          aria-label={t('notes.context.searchFolders')}
          placeholder={t('notes.context.searchFolders')}
          className="mb-1 h-7.5"
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={followKey}
        />
      )}
      <div className="kit-scroll max-h-64">
        {found.map(({ folder, id, name }) => (
          <DropdownMenuItem
            key={id}
            disabled={id === note.folder_id}
            onSelect={() => onChoose(id)}
            {...(chosenByEnter && chosenByEnter.id === id && { 'data-highlighted': '' })}
          >
            <bdi className="truncate">{name}</bdi>
            <SharedMark folder={folder} />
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
          defaultValue={search}
          // A menu takes the focus wherever the pointer moves
          onBlur={undefined}
          onDone={(name) => {
            // The row comes back in either case, but an empty name creates nothing.
            setIsNaming(false);
            if (name) onCreate(name);
          }}
        />
      ) : (
        <DropdownMenuItem
          onSelect={(event) => {
            // A chosen row closes its menu by default, and the name field that replaces this row
            // would go with it.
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
