import { useTranslation } from 'react-i18next';
import { listedName } from '../../../notes/listedName.ts';
import { findLoadedNote, useNoteStore } from '../../../notes/store/index.ts';

/** What the lists call a note now: a new one records before it is named. */
export function useListedName(noteId: number | null | undefined, firstTitle?: string | null): string {
  const { t } = useTranslation();
  return useNoteStore(() => {
    const note = noteId ? findLoadedNote(noteId) : null;
    return note ? listedName(note, t) : (firstTitle ?? '');
  });
}
