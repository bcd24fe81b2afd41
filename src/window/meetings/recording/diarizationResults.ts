/*
 * Takes each diarization result pushed over the bridge and writes its speakers into the transcript
 * of the note it belongs to. Handling runs as a turn of transcriptTurns: the result is matched to
 * a note, merged with that note's stored or live lines, given names and written back, and then
 * speaker embeddings are saved and told voices named. If the note is recording again, the merged
 * lines also replace the live ones in the recording state.
 */
import type { PushPayloads } from '../../../shared/bridge/member.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { meetingSpeakerMembers } from '../../../shared/bridge/speakers.ts';
import {
  resolveDiarizationTarget,
  selectBaseSegments,
} from '../../../shared/meetings/transcript/diarizationCompletion.ts';
import {
  mergeTranscriptSegments,
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { nameVoices, returnSpeakers, settleTurnNames } from '../../../shared/meetings/view/index.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import {
  getMeetingRecordingState,
  setMeetingRecordingState,
  withTranscript,
} from './meetingRecordingState.ts';
import { nameToldVoices } from './nameToldVoices.ts';
import { AS_RECORDING, transcriptTurns, wholeTranscript, writeTranscript } from './noteTranscript.ts';

type DiarizationCompleteEvent = PushPayloads<typeof meetingSpeakerMembers>['onMeetingDiarizationComplete'][0];

/**
 * Goes into the ids of incoming lines and is not reset here, so two results for one note cannot
 * share an id.
 */
let resultsSoFar = 0;

/**
 * The state keeps recordingNoteId after a recording has ended, so the id alone would take a
 * finished note for a live one.
 */
function noteBeingRecorded(): number | null {
  const { isRecording, recordingNoteId } = getMeetingRecordingState();
  return isRecording ? recordingNoteId : null;
}

/**
 * A failed read ends in the log and as null, so the merge stops just as it does for a missing
 * note.
 */
async function readNote(noteId: number): Promise<NoteItem | null> {
  try {
    return await bridge.getNote(noteId);
  } catch (error) {
    const facts = { noteId, error: messageOf(error) };
    void logger.error('Diarization completion could not read its note', facts, 'meeting');
    return null;
  }
}

/** Null where there is no note to take it. */
async function mergeIntoNote(noteId: number, { segments }: DiarizationCompleteEvent) {
  const note = segments.length > 0 ? await readNote(noteId) : null;
  if (!note || note.deleted_at) return null;
  // The service numbers the lines of every recording from 0; by such ids two parts of a note would be mixed up.
  const batch = ++resultsSoFar;
  // Placed after the spread, the new id replaces the service's own: the third segment of the first
  // batch becomes diarized-1-2.
  const incoming = segments.map((segment, position) => ({ ...segment, id: `diarized-${batch}-${position}` }));
  const { segments: liveSegments, recordingNoteId } = getMeetingRecordingState();
  // A note that records again is saved from its live lines, so the result must become part of those.
  const isResumed = noteBeingRecorded() === noteId;
  const stored = wholeTranscript(noteId, note.transcript ?? '');
  // Stays null for a resumed note or an empty transcript, which leaves the live lines as the other
  // candidate for the base.
  const persistedSegments = stored && !isResumed ? parseTranscriptSegments(stored, logger) : null;
  const base = selectBaseSegments({ persistedSegments, liveSegments, recordingNoteId, targetNoteId: noteId });
  const laid = mergeTranscriptSegments(base, incoming);
  // Segments that came without a speaker are left out, so they have no say in the names.
  const told = new Set(incoming.flatMap(({ id, speaker }) => (speaker ? id : [])));
  const { names, overheard } = settleTurnNames(laid.filter(({ id }) => told.has(id)));
  const freed = returnSpeakers(
    laid,
    incoming.filter(({ id }) => overheard.has(id)),
  );
  const merged = nameVoices(freed, names);
  // Nothing awaits between reading the live lines above and this call, so no new line can slip in
  // and be overwritten. An await added in between would break that.
  if (isResumed) setMeetingRecordingState(withTranscript(merged));
  await writeTranscript(noteId, serializeTranscriptSegments(merged));
  return { note, merged, names };
}

/**
 * A failure while merging still passes through the finally block and then rejects, which skips the
 * embeddings and names and ends in the log of followDiarizationResults.
 */
async function handleDiarizationComplete(result: DiarizationCompleteEvent): Promise<void> {
  const { targetNoteId: noteId, isCurrentSession } = resolveDiarizationTarget({
    payloadNoteId: result.noteId,
    payloadSessionId: result.sessionId,
    currentSessionId: getMeetingRecordingState().diarizationSessionId,
    activeRecordingNoteId: noteBeingRecorded(),
  });
  if (noteId === null) return;
  let done: Awaited<ReturnType<typeof mergeIntoNote>> = null;
  try {
    done = await mergeIntoNote(noteId, result);
  } finally {
    // Also after a failure: the view waits for it.
    if (isCurrentSession)
      setMeetingRecordingState({ completedDiarization: { noteId, segments: done?.merged ?? [] } });
  }
  if (!done) return;
  // Comes after the merge, so a deleted, unreadable or empty case leaves no embeddings behind.
  if (result.speakerEmbeddings)
    await bridge.saveNoteSpeakerEmbeddings(noteId, result.speakerEmbeddings, AS_RECORDING);
  await nameToldVoices(done.note, done.names);
}

/** A result may come long after its recording, and is saved whichever note is open by then. */
export const followDiarizationResults = (): (() => void) =>
  bridge.onMeetingDiarizationComplete((result) => {
    transcriptTurns
      .run(() => handleDiarizationComplete(result))
      .catch((error) =>
        logger.error('Diarization completion handling failed', { error: messageOf(error) }, 'meeting'),
      );
  });
