import { type Fields, numberOrNull, recordsOf, textOf, textOrNull } from '../../../shared/looseJson.ts';
import { isNoteType } from '../../storage/notes/noteList.ts';
import type { Store } from '../../storage/store.ts';
import type { SyncEffects } from './syncEffects.ts';
import { bySpeakerId, type SpeakerName } from './syncedRows.ts';

/** The words of a version, as its row has them. */
export const textColumnsOf = (payload: Fields) => ({
  title: textOrNull(payload.title) ?? 'Untitled Note',
  auto_title: textOrNull(payload.autoTitle),
  content: textOf(payload.content),
  enhanced_content: textOrNull(payload.enhancedContent),
  enhancement_prompt: textOrNull(payload.enhancementPrompt),
  enhanced_at_content_hash: textOrNull(payload.enhancedAtContentHash),
  transcript: textOrNull(payload.transcript),
  transcript_meta: textOrNull(payload.transcriptMeta),
});

/** A field that is not what it should be never fails a page. */
export const columnsOf = (payload: Fields) => ({
  ...textColumnsOf(payload),
  note_type: isNoteType(payload.noteType) ? payload.noteType : 'personal',
  source_file: textOrNull(payload.sourceFile),
  audio_duration_seconds: numberOrNull(payload.audioDurationSeconds),
  participants: textOrNull(payload.participants),
  calendar_event_id: textOrNull(payload.calendarEventId),
  diarization_enabled: numberOrNull(payload.diarizationEnabled),
  expected_speaker_count: numberOrNull(payload.expectedSpeakerCount),
  updated_at: textOrNull(payload.editedAt),
  deleted_at: textOrNull(payload.deletedAt),
});

export const speakersIn = (payload: Fields): SpeakerName[] =>
  recordsOf(payload.speakers)
    .flatMap(({ id, name, source }) =>
      typeof id === 'string' && typeof name === 'string' ? { id, name, source: textOrNull(source) } : [],
    )
    .sort(bySpeakerId);

/** A voice profile is this device's own. It stays only as long as the name does. */
export function replaceSpeakers(
  database: Store,
  noteId: number,
  payload: Fields,
  effects: SyncEffects,
): void {
  const speakers = speakersIn(payload);
  const drop = database.sql(
    'DELETE FROM speaker_mappings WHERE note_id = ? AND speaker_id NOT IN (SELECT value FROM json_each(?))',
  );
  const put = database.sql(`
    INSERT INTO speaker_mappings (note_id, speaker_id, display_name, source, created_at)
    VALUES (@noteId, @id, @name, @source, CURRENT_TIMESTAMP)
    ON CONFLICT DO UPDATE SET display_name = @name, source = @source, created_at = CURRENT_TIMESTAMP,
      profile_id = iif(display_name = @name, profile_id, NULL), similarity = iif(display_name = @name, similarity, NULL)
    WHERE display_name <> @name OR source IS NOT @source`);
  const writes = [
    drop.run(noteId, JSON.stringify(speakers.map(({ id }) => id))),
    ...speakers.map((speaker) => put.run({ ...speaker, noteId })),
  ];
  if (writes.some(({ changes }) => changes > 0)) effects.speakersChanged = true;
}
