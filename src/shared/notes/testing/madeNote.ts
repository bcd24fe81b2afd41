import type { NoteItem } from '../../bridge/noteRecords.ts';

/** A typed note in folder 1 of space 1. The higher its id, the newer it is. */
export function madeNote(fields: Partial<NoteItem> & { id: number }): NoteItem {
  const time = new Date(Date.UTC(2024, 0, 1, 0, fields.id)).toISOString().slice(0, 19).replace('T', ' ');
  return {
    title: `Note ${fields.id}`,
    content: '',
    enhanced_content: null,
    enhancement_prompt: null,
    enhanced_at_content_hash: null,
    note_type: 'personal',
    source_file: null,
    audio_duration_seconds: null,
    folder_id: 1,
    space_id: 1,
    transcript: null,
    calendar_event_id: null,
    participants: null,
    diarization_enabled: null,
    expected_speaker_count: null,
    created_at: time,
    updated_at: time,
    client_note_id: `made-${fields.id}`,
    deleted_at: null,
    ...fields,
  };
}
