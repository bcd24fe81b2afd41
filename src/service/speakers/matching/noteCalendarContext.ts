import { attempt } from '../../../shared/attempt.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { GroupMembers } from '../../storage/speakers/calendarGroupMembers.ts';
import { readTranscript } from '../storedTranscript.ts';
import { type Coverage, noteCalendarCoverage, type RecordedSpan, recordedSpan } from './calendarCoverage.ts';
import { invitationOf, type NoteInvitation } from './speakerProfileMatch.ts';

/** What the calendar knows of who may speak in a note. */
export interface NoteCalendarContext {
  invitation: NoteInvitation | null;
  groupMembers: GroupMembers;
  coverage: Coverage;
  spanSource: RecordedSpan['source'] | null;
}

export type ReadAudioMeta = (noteId: number) => MeetingAudioMeta | null;

/** `endedAt`: when a recording ended whose audio is not archived yet. */
export type CalendarOf = (note: NoteItem, endedAt?: number) => NoteCalendarContext;

export function noteCalendarContext(
  { calendars, calendarGroups }: Pick<DatabaseManager, 'calendars' | 'calendarGroups'>,
  note: NoteItem,
  { readAudioMeta, endedAt }: { readAudioMeta?: ReadAudioMeta; endedAt?: number } = {},
): NoteCalendarContext {
  const invitation = invitationOf(note.participants);
  const eventId = invitation && note.calendar_event_id;
  const span = eventId
    ? recordedSpan({
        meta: attempt(() => readAudioMeta?.(note.id), null),
        createdAt: note.created_at,
        audioDurationSeconds: note.audio_duration_seconds,
        transcript: readTranscript(note.transcript),
        endedAt,
      })
    : null;
  const coverage = noteCalendarCoverage({
    event: eventId ? calendars.getCalendarEventById(eventId) : null,
    span,
  });
  return {
    invitation: invitation && { ...invitation, complete: coverage === 'complete' },
    groupMembers: invitation?.groups.size ? calendarGroups.getCalendarGroupMembers() : new Map(),
    coverage,
    spanSource: span?.source ?? null,
  };
}
