import type { LostInTranscript } from '../../../shared/bridge/noteRecords.ts';
import type { SpeakerMapping } from '../../../shared/bridge/speakerRecords.ts';
import type { Store } from '../store.ts';

// Who speaks in a transcript is known beside its lines. A copy that sync has made knows it, too.

/**
 * As the two transcripts change places. A copy that knows no names leaves the note its own, and a voice that has the same name in
 * both keeps what else is known of it.
 */
export function swapSpeakers(store: Store, noteId: number, copyId: number): void {
  const speakersOf = store.sql<SpeakerMapping>('SELECT * FROM speaker_mappings WHERE note_id = ?');
  const [own, kept] = [speakersOf.all(noteId), speakersOf.all(copyId)];
  if (kept.length === 0) return;
  const notIn = (others: readonly SpeakerMapping[]) => (speaker: SpeakerMapping) =>
    !others.some(
      (other) => other.speaker_id === speaker.speaker_id && other.display_name === speaker.display_name,
    );
  const [leaving, coming] = [own.filter(notIn(kept)), kept.filter(notIn(own))];
  const drop = store.sql(
    'DELETE FROM speaker_mappings WHERE note_id = @note_id AND speaker_id = @speaker_id',
  );
  for (const { note_id, speaker_id } of [...leaving, ...coming]) drop.run({ note_id, speaker_id });
  const insert = store.sql(`
    INSERT INTO speaker_mappings (note_id, speaker_id, profile_id, display_name, source, similarity, joined, created_at)
    VALUES (@note_id, @speaker_id, @profile_id, @display_name, @source, @similarity, @joined, @created_at)`);
  for (const speaker of leaving) insert.run({ ...speaker, note_id: copyId });
  for (const speaker of coming) insert.run({ ...speaker, note_id: noteId });
}

/** Voices that have been named anew since keep that name. */
export function bringBackNames(
  store: Store,
  noteId: number,
  copyId: number,
  { names }: LostInTranscript,
): void {
  const update = store.sql(`
    UPDATE speaker_mappings AS own SET display_name = kept.display_name, source = kept.source, profile_id = NULL,
      similarity = NULL, joined = NULL, created_at = CURRENT_TIMESTAMP
    FROM speaker_mappings kept, json_each(@names) lost
    WHERE own.note_id = @noteId AND kept.note_id = @copyId AND kept.speaker_id = own.speaker_id
      AND lost.key = kept.display_name AND lost.value = own.display_name`);
  update.run({ noteId, copyId, names: JSON.stringify(names) });
}
