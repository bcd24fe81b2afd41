import type { NoteType } from '../../../shared/bridge/noteRecords.ts';
import { isRecord, parseJson } from '../../../shared/looseJson.ts';
import type { StoredTranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';

/** A note's lines as they are stored. None for a transcript of plain text. */
export function storedLines(transcript: string | null): StoredTranscriptSegment[] {
  const lines = parseJson(transcript ?? '');
  return Array.isArray(lines) ? lines.filter((line) => isRecord(line) as boolean) : [];
}

export const transcriptHasSystemAudio = (transcript: string | null): boolean =>
  storedLines(transcript).some(({ source, text }) => source === 'system' && String(text ?? '').trim() !== '');

/** What was captured decides, not how it began: a talk in one room is no call, and a call stays one when it is resumed. */
export function resolveRecordedNoteType(note: {
  currentType: NoteType | null;
  systemAudioHeard: boolean;
  transcript: string | null;
}): NoteType {
  if (note.currentType === 'upload') return 'upload';
  return note.systemAudioHeard || transcriptHasSystemAudio(note.transcript) ? 'meeting' : 'personal';
}
