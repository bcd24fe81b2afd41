/*
 * Shows a dropdown of folders and hands the user's pick back to the parent, which owns the choice.
 * The select works with strings, so a folder's id is turned into text on the way in and back into
 * a number before onChoose gets it. The optional entry for a new folder runs through the same
 * change handler and is told apart by its value alone.
 */
import { useTranslation } from 'react-i18next';
import type { FolderItem } from '../../../../shared/bridge/noteRecords.ts';
import { folderDisplayName, takesNotes } from '../../../notes/folderNames.ts';
import { FolderIcon } from '../../kit/icons/index.ts';
import {
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '../../kit/menus/index.ts';
import { Badge } from '../../kit/texts/index.ts';

/**
 * Must differ from the text of a folder id, or picking that folder would call onCreate instead of
 * onChoose.
 */
const CREATE_NEW = '__create_new__';

interface UploadFolderSelectProps {
  folders: readonly FolderItem[];
  /**
   * Null matches none of the items, since each folder's value is its id as text.
   */
  folderId: number | null;
  onChoose(folderId: number): void;
  /** Adds an entry for a new folder. */
  onCreate?(): void;
}

export function UploadFolderSelect({ folders, folderId, onChoose, onCreate }: UploadFolderSelectProps) {
  const { t } = useTranslation();
  // This hides the entry for a new folder too, even when onCreate is given.
  if (folders.length === 0) return null;
  return (
    <Select
      value={String(folderId ?? '')}
      onValueChange={(value) => (value === CREATE_NEW ? onCreate?.() : onChoose(Number(value)))}
    >
      <SelectTrigger aria-label={t('notes.upload.selectFolder')} className="w-52">
        <span className="flex min-w-0 items-center gap-2 *:last:truncate *:last:leading-6">
          <FolderIcon size={15} className="flex-none text-muted-foreground" />
          <SelectValue placeholder={t('notes.upload.selectFolder')} />
        </span>
      </SelectTrigger>
      <SelectContent>
        {folders.map((folder) => {
          // Such a folder stays in the list with a badge, but cannot be picked.
          const isForMeetings = !takesNotes(folder);
          return (
            <SelectItem key={folder.id} value={String(folder.id)} disabled={isForMeetings}>
              {folderDisplayName(folder, t)} {isForMeetings && <Badge>{t('notes.folders.soon')}</Badge>}
              {folder.shared_space_id && <Badge>{t('notes.sharing.shared')}</Badge>}
            </SelectItem>
          );
        })}
        {onCreate && (
          <>
            <SelectSeparator />
            <SelectItem value={CREATE_NEW}>{t('notes.upload.newFolder')}</SelectItem>
          </>
        )}
      </SelectContent>
    </Select>
  );
}
