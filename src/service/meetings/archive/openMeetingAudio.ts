import { join } from 'node:path';
import { MeetingAudioArchive, type MeetingAudioArchiveNeeds } from './meetingAudioArchive.ts';

export const ARCHIVE_FOLDER_NAME = 'meeting-audio';

/** The user's own archive. It is there before the rest of its area, as notes and speakers need it. */
export const openMeetingAudio = ({
  userData,
  ...needs
}: { userData: string } & Omit<MeetingAudioArchiveNeeds, 'root'>) =>
  new MeetingAudioArchive({ ...needs, root: join(userData, ARCHIVE_FOLDER_NAME) });
