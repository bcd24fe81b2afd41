import { join } from 'node:path';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { secondsBetween } from '../../../shared/meetings/audioMeta.ts';
import { originOfLines, rebuiltSeconds } from '../../../shared/meetings/transcript/timeline.ts';
import { parseTranscriptMeta } from '../../../shared/meetings/view/index.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { storedLines } from '../alignment/recordedNoteType.ts';
import { MeetingAudioArchive, type MeetingAudioArchiveNeeds } from './meetingAudioArchive.ts';

export const ARCHIVE_FOLDER_NAME = 'meeting-audio';

/**
 * The lines that a pass has written elsewhere count from when it says, and live ones tell it themselves. An import doesn't, and
 * what is recorded then follows it.
 */
function secondsBefore(note: NoteItem | null, startedAt: number): number {
  const lines = storedLines(note?.transcript ?? null);
  if (lines.length === 0) return 0;
  const { timelineAnchor = originOfLines(lines) ?? null } = parseTranscriptMeta(note?.transcript_meta);
  return Math.max(rebuiltSeconds(lines), secondsBetween(timelineAnchor, startedAt));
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
