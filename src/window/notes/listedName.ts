import { placeholderTitles } from '../../shared/notes/autoNoteTitle.ts';
import { nameOfNote } from '../../shared/notes/noteName.ts';
import type { Translate } from '../../shared/translate.ts';

/** What a list calls a note. */
export const listedName = (note: { title: string; preview: string | null } | null, t: Translate): string =>
  (note && nameOfNote(note.title, note.preview ?? '', placeholderTitles(t))) || t('notes.list.untitled');
