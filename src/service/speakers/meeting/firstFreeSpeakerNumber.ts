import { isEpochStamp } from '../../../shared/meetings/transcript/segmentFields.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { readTranscript } from '../storedTranscript.ts';

/**
 * The number for the first voice of a recording that began at `startedAt`. In a resumed note, a number that an earlier
 * recording has used would take over that voice's name and fingerprint.
 */
export function firstFreeSpeakerNumber(
  { notes, speakers }: Pick<DatabaseManager, 'notes' | 'speakers'>,
  noteId: number | null,
  startedAt: number,
): number {
  if (noteId === null) return 0;
  const older = (readTranscript(notes.getNote(noteId)?.transcript) ?? []).filter(
    ({ timestamp = 0 }) => !isEpochStamp(timestamp) || timestamp < startedAt,
  );
  const used = new Set([
    ...older.map(({ speaker }) => speaker ?? ''),
    ...speakers.getNoteSpeakerEmbeddings(noteId).map(({ speaker_id }) => speaker_id),
  ]);
  return Math.max(-1, ...[...used].map((id) => Number(/^speaker_(\d+)$/.exec(id)?.[1] ?? -1))) + 1;
}
