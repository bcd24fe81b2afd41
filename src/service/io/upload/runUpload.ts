import type { ProcessUploadOptions, ProcessUploadResult } from '../../../shared/bridge/audioFiles.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { codedError } from '../../../shared/codedError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { processUpload } from './processUpload.ts';
import { uploadEngines } from './uploadEngines.ts';
import type { UploadNeeds } from './uploadNeeds.ts';

/** Nothing here fails the upload: the user would try again, and get a second note. Answers the note as it is then. */
function announce(saved: NoteItem, { preserveTitle }: ProcessUploadOptions, needs: UploadNeeds): NoteItem {
  const { id: noteId } = saved;
  let note = saved;
  const steps = [
    () => needs.speakers.naming.matchNoteSpeakerProfilesNow(noteId),
    () => {
      note = needs.database.notes.getNote(noteId) ?? saved;
    },
    () => needs.hub.push.broadcastToWindows('onNoteAdded', note),
    () => needs.effects.writeCopies(note),
    () => needs.namesChanged(noteId),
    () => preserveTitle || needs.meetings.postMeeting.requestNoteAutoTitle(noteId, 'reprocessed'),
  ];
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      needs.logger.warn('Upload post-save operation failed', { noteId, error: messageOf(error) }, 'upload');
    }
  }
  return note;
}

/** One job whose turn has come. Only the window that asked hears of its progress. */
export async function runUpload(
  options: ProcessUploadOptions,
  { window, signal }: { window: ShellWindow | null; signal: AbortSignal },
  needs: UploadNeeds,
): Promise<ProcessUploadResult> {
  signal.throwIfAborted();
  const { folderId } = options;
  if (folderId !== null && !needs.database.containers.getLiveFolder(folderId))
    throw codedError('Folder not found', { messageKey: 'notes.mutationErrors.folderNotFound' });
  const saved = await processUpload(options, {
    ...needs,
    ...(await uploadEngines(options, signal, needs)),
    signal,
    onProgress: (progress) => needs.hub.push.to(window, 'onUploadProcessingProgress', progress),
  });
  return { success: true, ...saved, note: announce(saved.note, options, needs) };
}
