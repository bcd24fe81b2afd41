import type { PendingMeetingNote } from '../../shared/bridge/meetingRecords.ts';
import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import {
  isExplicitSpeakerCount,
  resolveExpectedSpeakerCount,
} from '../../shared/meetings/transcript/participants.ts';
import { bridge } from '../bridge/index.ts';
import { isMeetingNoteForConsent } from '../meetings/recording/meetingConsent.ts';
import { getMeetingRecordingState } from '../meetings/recording/meetingRecordingState.ts';
import {
  getActiveMeetingSessionId,
  type StartRecordingArgs,
  startRecording,
  stopMeetingRecording,
} from '../meetings/recording/meetingRecordingStore.ts';
import { answerRecordingSwitch } from '../meetings/recording/recordingSwitch.ts';
import { isConsentConfirmationPending } from './consentHelperStore.ts';

const recordingArgsOf = (note: NoteItem): StartRecordingArgs => ({
  noteId: note.id,
  noteTitle: note.title,
  folderId: note.folder_id,
  diarizationEnabled: note.diarization_enabled === null ? null : note.diarization_enabled === 1,
  expectedCount: resolveExpectedSpeakerCount(note),
  expectedCountIsExplicit: isExplicitSpeakerCount(note.expected_speaker_count),
  meetingContext: isMeetingNoteForConsent(note),
});

export const startRecordingForNote = (note: NoteItem): Promise<boolean> =>
  startRecording(recordingArgsOf(note));

/** After a reload or a crash of the page the meeting still goes on. */
export async function resumeLostRecording(): Promise<void> {
  const noteId = await bridge.meetingTranscriptionTakeLost();
  const note = noteId && (await bridge.getNote(noteId));
  if (note && !note.deleted_at) await startRecording({ ...recordingArgsOf(note), goesOn: true });
}

/** For the note that the service has made for a meeting. Until it hears that nothing came of it, it asks about no other call. */
export async function handleMeetingRecordingRequest(
  note: NoteItem,
  { folderId, endsRunning }: Pick<PendingMeetingNote, 'folderId' | 'endsRunning'>,
): Promise<void> {
  // Whether the running one shall end may still be asked in this window, which a call hides
  if (endsRunning) answerRecordingSwitch(false);
  await startRecording({
    ...recordingArgsOf(note),
    folderId: note.folder_id ?? folderId,
    meetingContext: true,
    endsRunning,
  });
  const isUnderWay = getActiveMeetingSessionId() !== null || isConsentConfirmationPending();
  if (!isUnderWay) await bridge.restoreFromMeetingMode();
}

/**
 * A deleted note takes no more lines, and an undo is to bring back all that was said. Answers what records on then: a note that
 * was deleted by mistake belongs to a meeting that goes on.
 */
export async function stopRecordingBeforeDelete(
  isDeleted: (note: NoteItem) => boolean,
): Promise<() => Promise<void>> {
  const { isRecording, recordingStartedAt, recordingNoteId } = getMeetingRecordingState();
  // One that has just been stopped still saves its last words
  const isUnderWay = isRecording || recordingStartedAt !== null;
  const note = isUnderWay && recordingNoteId !== null ? await bridge.getNote(recordingNoteId) : null;
  const isEnded = note !== null && isDeleted(note);
  if (isEnded) await stopMeetingRecording();
  return async () => {
    // Also one that was still being set up
    if (isEnded && isRecording && !getMeetingRecordingState().isRecording) await startRecordingForNote(note);
  };
}
