import { join } from 'node:path';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { MeetingAudioArchive, type MeetingAudioArchiveNeeds } from './meetingAudioArchive.ts';

export const ARCHIVE_FOLDER_NAME = 'meeting-audio';

/** The user's own archive. It is there before the rest of its area, as notes and speakers need it. */
export function openMeetingAudio({
  userData,
  database,
  ...needs
}: { userData: string; database: Pick<DatabaseManager, 'noteFileOwners'> } & Omit<
  MeetingAudioArchiveNeeds,
  'root' | 'owners'
>): MeetingAudioArchive {
  const root = join(userData, ARCHIVE_FOLDER_NAME);
  const archive = new MeetingAudioArchive({ ...needs, root, owners: database.noteFileOwners });
  archive.takeOverNumbered();
  return archive;
}
