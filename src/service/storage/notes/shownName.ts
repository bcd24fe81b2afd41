import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { placeholderTitles, transcriptTextForTitle } from '../../../shared/notes/autoNoteTitle.ts';
import { nameOfNote } from '../../../shared/notes/noteName.ts';
import { translate } from '../../core/i18nMain.ts';

type Named = Pick<NoteItem, 'title' | 'content' | 'enhanced_content' | 'transcript'>;

/** What the lists call a note: by its first words as long as nobody has named it. */
export function shownNameOf({ title, content, enhanced_content, transcript }: Named): string {
  const text = enhanced_content || content || transcriptTextForTitle(transcript);
  return nameOfNote(title, text, placeholderTitles(translate)) || translate('notes.list.untitledNote');
}
