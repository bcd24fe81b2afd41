import { join } from 'node:path';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { secondsBetween } from '../../../shared/meetings/audioMeta.ts';
import { rebuiltSeconds } from '../../../shared/meetings/transcript/timeline.ts';
import { parseTranscriptMeta } from '../../../shared/meetings/view/index.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { storedLines } from '../alignment/recordedNoteType.ts';
import { MeetingAudioArchive, type MeetingAudioArchiveNeeds } from './meetingAudioArchive.ts';

export const ARCHIVE_FOLDER_NAME = 'meeting-audio';

/** The lines that a pass has written elsewhere count from when it says. An import doesn't, and what is recorded then follows it. */
function secondsBefore(note: NoteItem | null, startedAt: number): number {
  const rebuilt = rebuiltSeconds(storedLines(note?.transcript ?? null));
  const { timelineAnchor = startedAt } = parseTranscriptMeta(note?.transcript_meta);
  return rebuilt > 0 ? Math.max(rebuilt, secondsBetween(timelineAnchor, startedAt)) : 0;
}

/** The user's own archive. It is there before the rest of its area, as notes and speakers need it. */
export function openMeetingAudio({
  userData,
  database,
  ...needs
}: { userData: string; database: Pick<DatabaseManager, 'noteFileOwners' | 'notes'> } & Omit<
  MeetingAudioArchiveNeeds,
  'root' | 'owners' | 'secondsBefore'
>): MeetingAudioArchive {
  const root = join(userData, ARCHIVE_FOLDER_NAME);
  const archive = new MeetingAudioArchive({
    ...needs,
    root,
    owners: database.noteFileOwners,
    secondsBefore: (noteId, startedAt) => secondsBefore(database.notes.getNote(noteId), startedAt),
  });
  archive.takeOverNumbered();
  return archive;
}
