import type { CalendarAttendee } from '../../../shared/bridge/calendarRecords.ts';
import { mailboxOf } from '../../../shared/emailAddress.ts';
import type { SpeakerRosterEntry } from '../../../shared/meetings/view/index.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import { parseEventDate } from '../../ui/kit/dates/dateFormatting.ts';

interface Face {
  key: string;
  label: string;
  email: string | null;
}

/** The best that is known of when a note happened. An event of a whole day has no time of its own. */
export function whenItHappened(eventStart: string | null, firstWordAt: number | null, createdAt: string) {
  // Before the event's start: the event may have moved since. A teammate's transcript may hold any number
  const spoken = new Date(firstWordAt ?? Number.NaN);
  if (!Number.isNaN(spoken.getTime())) return { date: spoken, hasTime: true };
  const event = eventStart ? parseEventDate(eventStart) : null;
  if (event && !/^\d{4}-\d\d-\d\d$/.test(eventStart ?? '')) return { date: event, hasTime: true };
  return { date: event ?? parseDbTimestamp(createdAt), hasTime: !event };
}

export const attendeeLabel = ({ displayName, email }: CalendarAttendee): string =>
  displayName || mailboxOf(email ?? '');

/** The invited, or without them those who spoke. */
export const facesOf = (
  participants: readonly CalendarAttendee[],
  speakers: readonly SpeakerRosterEntry[],
): Face[] =>
  participants.length > 0
    ? participants.map((one) => ({
        key: one.email ?? attendeeLabel(one),
        label: attendeeLabel(one),
        email: one.email,
      }))
    : speakers.map(({ key, label }) => ({ key, label, email: null }));
