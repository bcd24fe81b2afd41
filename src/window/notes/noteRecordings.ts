import type { NoteItem } from '../../shared/bridge/noteRecords.ts';
import {
  isExplicitSpeakerCount,
  resolveExpectedSpeakerCount,
} from '../../shared/meetings/transcript/participants.ts';
import { parseTranscriptSegments } from '../../shared/meetings/transcript/transcriptSegments.ts';
import { bridge } from '../bridge/index.ts';
import { isMeetingNoteForConsent } from '../meetings/recording/meetingConsent.ts';
import {
  handleMeetingRecordingRequest,
  isMeetingAutoEndEligible,
} from '../meetings/recording/meetingRecordingRequest.ts';
import { type StartRecordingArgs, startRecording } from '../meetings/recording/meetingRecordingStore.ts';

/** A recording goes on where the note's transcript ends. */
const recordingArgsOf = (note: NoteItem): StartRecordingArgs => ({
  noteId: note.id,
  noteTitle: note.title,
  folderId: note.folder_id,
  seedSegments: note.transcript ? parseTranscriptSegments(note.transcript) : [],
  diarizationEnabled: note.diarization_enabled === null ? null : note.diarization_enabled === 1,
  expectedCount: resolveExpectedSpeakerCount(note),
  expectedCountIsExplicit: isExplicitSpeakerCount(note.expected_speaker_count),
  autoEndEligible: isMeetingAutoEndEligible(note),
  meetingContext: isMeetingNoteForConsent(note),
});

export const startRecordingForNote = (note: NoteItem): Promise<boolean> =>
  startRecording(recordingArgsOf(note));

/** For the note that the service has made for a meeting. */
export const recordRequestedMeeting = (note: NoteItem, folderId: number | null) =>
  handleMeetingRecordingRequest({
    args: { ...recordingArgsOf(note), folderId: note.folder_id ?? folderId, meetingContext: true },
    startRecording,
    restoreFromMeetingMode: bridge.restoreFromMeetingMode,
    onHandled: () => undefined,
  });
