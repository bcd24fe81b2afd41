import { groupBy } from '../../../shared/groupBy.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { SpeakerProfileRow } from '../../storage/speakers/speakers.ts';
import { readTranscript, saveTranscript, segmentsOf } from '../storedTranscript.ts';

/**
 * Has the person's lines in all meetings show the new name, and answers the notes that have changed. A line that shows
 * another name than a former one was given to someone else by the user, and stays.
 */
export function renamePerson(
  { notes, speakers }: Pick<DatabaseManager, 'notes' | 'speakers'>,
  { id, display_name: name }: Pick<SpeakerProfileRow, 'id' | 'display_name'>,
  formerNames: readonly string[],
  exceptNoteId: number | null = null,
): number[] {
  const changed: number[] = [];
  for (const [noteId, voices] of groupBy(
    speakers.renameProfileMappings(id, name),
    ({ note_id }) => note_id,
  )) {
    const note = noteId === exceptNoteId ? null : notes.getNote(noteId);
    const transcript = (note && !note.deleted_at && readTranscript(note.transcript)) || [];
    const lines = voices
      .flatMap(({ speaker_id }) => segmentsOf(transcript, speaker_id))
      .filter(({ speakerName }) => speakerName && speakerName !== name && formerNames.includes(speakerName));
    for (const line of lines) line.speakerName = name;
    if (lines.length > 0 && saveTranscript(notes, noteId, transcript)) changed.push(noteId);
  }
  return changed;
}
