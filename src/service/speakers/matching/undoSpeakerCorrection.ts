import { attempt } from '../../../shared/attempt.ts';
import type { SpeakerCorrectionUndoResult } from '../../../shared/bridge/speakerRecords.ts';
import { TRANSCRIPT_BUSY } from '../../../shared/meetings/transcript/transcriptBusy.ts';
import { isSpeakerLocked } from '../../../shared/speakers/speakerAssignmentPolicy.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { SpeakerCorrectionRow } from '../../storage/speakers/speakerCorrections.ts';
import type { MappingState } from '../../storage/speakers/speakers.ts';
import {
  findRecorded,
  readTranscript,
  restoreFields,
  sameFields,
  saveTranscript,
  type Transcript,
} from '../storedTranscript.ts';
import {
  mappingState,
  type ProfileVoiceSnapshot,
  type SpeakerCorrectionItem,
  voiceOfSnapshot,
  voiceSnapshot,
} from './correctionRecord.ts';

const sameMapping = (a: MappingState | null, b: MappingState | null): boolean =>
  a?.profile_id === b?.profile_id && a?.display_name === b?.display_name && a?.source === b?.source;

/** All of the voice or nothing: whatever the user changed since is theirs. */
function restoreItem(
  { speakers }: DatabaseManager,
  transcript: Transcript,
  item: SpeakerCorrectionItem,
): boolean {
  const { noteId, speakerId, before, after } = item;
  const untouched = item.segments.flatMap((recorded) => {
    const line = findRecorded(transcript, recorded);
    const stands = line?.speaker === speakerId && !isSpeakerLocked(line) && sameFields(line, recorded.after);
    return stands ? [{ line, fields: recorded.before }] : [];
  });
  if (untouched.length < item.segments.length) return false;
  if (!sameMapping(mappingState(speakers.getSpeakerMapping(noteId, speakerId)), after.mapping)) return false;
  if (before.mapping?.profile_id && !speakers.getProfile(before.mapping.profile_id)) return false;
  if (before.mapping) speakers.restoreSpeakerMapping(noteId, speakerId, before.mapping);
  else speakers.removeSpeakerMapping(noteId, speakerId);
  for (const { line, fields } of untouched) restoreFields(line, fields);
  return true;
}

function restoreNote(database: DatabaseManager, noteId: number, items: SpeakerCorrectionItem[]) {
  const note = database.notes.getNote(noteId);
  const transcript = note?.transcript ? readTranscript(note.transcript) : [];
  if (!note || !transcript) return [];
  const restored = items.filter((item) => item.noteId === noteId && restoreItem(database, transcript, item));
  if (restored.some(({ segments }) => segments.length > 0))
    saveTranscript(database.notes, noteId, transcript);
  return restored;
}

/** A profile that has learned another sample since keeps what it learned. */
function restoreProfile({ speakers }: DatabaseManager, record: SpeakerCorrectionRow): void {
  const profile = speakers.getProfile(record.from_profile_id);
  if (!profile || !record.profile_before || !record.profile_after) return;
  const after: ProfileVoiceSnapshot = JSON.parse(record.profile_after);
  const now = voiceSnapshot(profile);
  if (now.embedding !== after.embedding || now.sample_count !== after.sample_count) return;
  speakers.updateProfile(profile, voiceOfSnapshot(JSON.parse(record.profile_before)));
}

/** Takes back what a correction did to other meetings. The user's own fix stays. */
export function undoSpeakerCorrection(
  database: DatabaseManager,
  id: number,
  { isNoteBusy = (_noteId: number): boolean => false } = {},
): SpeakerCorrectionUndoResult {
  return database.operation('Error undoing a speaker correction', () => {
    const record = database.speakerCorrections.getOpenCorrection(id);
    if (!record) return { success: false, error: 'not-found' };
    const items = attempt<SpeakerCorrectionItem[]>(() => JSON.parse(record.items), []);
    const notesOf = (some: SpeakerCorrectionItem[]) => [...new Set(some.map(({ noteId }) => noteId))];
    const busy = notesOf(items).filter((noteId) => isNoteBusy(noteId));
    if (busy.length > 0) return { success: false, error: TRANSCRIPT_BUSY, noteIds: busy };
    const restored = notesOf(items).flatMap((noteId) => restoreNote(database, noteId, items));
    restoreProfile(database, record);
    database.speakerCorrections.markUndone(id);
    return {
      success: true,
      restored: restored.length,
      skipped: items.length - restored.length,
      noteIds: notesOf(restored),
    };
  });
}
