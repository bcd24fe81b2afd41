import { useTranslation } from 'react-i18next';
import type { FolderItem, NoteItem } from '../../shared/bridge/noteRecords.ts';
import { bridge } from '../bridge/index.ts';
import { countDone } from '../countDone.ts';
import { useUndoToast } from '../ui/kit/toasts/index.ts';
import { folderDisplayName } from './folderNames.ts';
import { holdNote } from './heldNotes.ts';

type Place = Pick<NoteItem, 'id' | 'folder_id' | 'space_id'>;

const isNote = (note: NoteItem | null): note is NoteItem => note !== null;

const moveEach = (places: readonly Place[]): Promise<number> =>
  countDone(places, ({ id, folder_id, space_id }) => bridge.updateNote(id, { folder_id, space_id }));

/**
 * Moves notes into a folder, and answers how many went. Where others read there, they would get them at their next sync,
 * and keep them: so that is told, and waits while it can be taken back.
 */
export function useMoveNotes() {
  const { t } = useTranslation();
  const offerUndo = useUndoToast();
  return async (noteIds: readonly number[], folder: FolderItem, onBack?: () => unknown): Promise<number> => {
    const places = noteIds.map((id) => ({ id, folder_id: folder.id, space_id: folder.space_id }));
    if (!folder.shared_space_id) return moveEach(places);
    const notes = await Promise.all(noteIds.map((id) => bridge.getNote(id)));
    const releases = await Promise.all(noteIds.map(holdNote));
    const release = () => {
      for (const end of releases) end();
    };
    const count = await moveEach(places);
    if (count === 0) {
      release();
      return count;
    }
    const undo = () => moveEach(notes.filter(isNote)).then(onBack);
    offerUndo(t('labels.edit.moved', { count, folder: folderDisplayName(folder, t) }), undo, {
      description: t('notes.sharing.othersRead'),
      onSettled: release,
    });
    return count;
  };
}
