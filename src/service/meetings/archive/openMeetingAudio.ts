import { join } from 'node:path';
import { rebuiltSeconds } from '../../../shared/meetings/transcript/timeline.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { storedLines } from '../alignment/recordedNoteType.ts';
import { MeetingAudioArchive, type MeetingAudioArchiveNeeds } from './meetingAudioArchive.ts';

export const ARCHIVE_FOLDER_NAME = 'meeting-audio';

/** The user's own archive. It is there before the rest of its area, as notes and speakers need it. */
export function openMeetingAudio({
  userData,
  database,
  ...needs
}: { userData: string; database: Pick<DatabaseManager, 'noteFileOwners' | 'notes'> } & Omit<
  MeetingAudioArchiveNeeds,
  'root' | 'owners' | 'rebuiltSeconds'
>): MeetingAudioArchive {
  const root = join(userData, ARCHIVE_FOLDER_NAME);
  const archive = new MeetingAudioArchive({
    ...needs,
    root,
    owners: database.noteFileOwners,
    rebuiltSeconds: (noteId) =>
      rebuiltSeconds(storedLines(database.notes.getNote(noteId)?.transcript ?? null)),
  });
  archive.takeOverNumbered();
  return archive;
}
