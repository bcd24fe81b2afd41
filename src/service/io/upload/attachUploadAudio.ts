import type { IpcResult } from '../../../shared/ipcResult.ts';
import { isLanguageChoice } from '../../../shared/meetings/engineIds.ts';
import { normalizeStoredSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import { archiveUploadAudio, type UploadAudioOptions } from './archiveUploadAudio.ts';
import type { UploadNeeds } from './uploadNeeds.ts';

interface Attachment extends UploadAudioOptions {
  noteId: number;
  file: string;
  language?: string | undefined;
  signal: AbortSignal;
}

function assertAvailable(noteId: number, { database, meetings }: UploadNeeds): void {
  const note = database.notes.getNote(noteId);
  if (note?.note_type !== 'upload' || note.deleted_at) throw new Error('Upload note not found');
  if (meetings.isNoteRecording(noteId) || meetings.postMeeting.queue.holds(noteId))
    throw new Error('Note is busy');
}

/** Gives an upload note its audio and asks for a pass over it. The audio stays when no pass can run. */
export async function attachUploadAudio(
  { noteId, file, language, signal, ...options }: Attachment,
  needs: UploadNeeds,
): Promise<IpcResult & { durationSeconds?: number }> {
  const { archive, database, effects } = needs;
  const { engines, requests, playback, requestNoteAutoTitle } = needs.meetings.postMeeting;
  const beforeArchive = () => assertAvailable(noteId, needs);
  beforeArchive();
  requestNoteAutoTitle(noteId, 'reprocessed');
  const engineId = engines
    .listEngines()
    .find(({ id, unavailableReason }) => id === options.engineId && !unavailableReason)?.id;
  const archiving = { archive, ffmpegPath: getFFmpegPath(), signal, beforeArchive };
  const { durationSeconds, cachedWords } = await archiveUploadAudio(
    noteId,
    file,
    { ...options, engineId },
    archiving,
  );

  const note = database.notes.getNote(noteId);
  if (!note) await archive.sweepPurged();
  if (!note || note.deleted_at) return { success: true };
  const timed = database.notes.updateNote(
    noteId,
    { audio_duration_seconds: durationSeconds },
    { touch: false },
  );
  if (timed.note) effects.tellUpdated(timed.note);
  const { success } = requests.enqueueReprocessRequest(noteId, {
    redo: { words: !cachedWords, speakers: true },
    numSpeakers: normalizeStoredSpeakerCount(note.expected_speaker_count),
    ...(engineId && { engineId }),
    ...(note.diarization_enabled === 0 && { skipSpeakers: true as const }),
    ...(isLanguageChoice(language) && { language }),
  });
  playback.prepare(noteId);
  if (!success) return { success, error: 'Unable to queue upload processing' };
  if (!engines.canRunPass()) return { success: false, error: 'Post-processing helper is unavailable' };
  return { success, durationSeconds };
}
