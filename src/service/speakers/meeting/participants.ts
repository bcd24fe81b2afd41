import type { CalendarAttendee } from '../../../shared/bridge/calendarRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { attendeeKind, normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { normalizeStoredSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import type { Calendars } from '../../storage/calendars/calendars.ts';
import type { Speakers } from '../../storage/speakers/speakers.ts';

export interface OneOnOneAttendee {
  displayName: string;
  email: string | null;
}

type OwnAddresses = Pick<Calendars, 'getSelfEmails'>;
type Invited = Pick<NoteItem, 'participants' | 'expected_speaker_count'> | null;

/** A note keeps the list of its day, so addresses that were learned since count as the user's too. */
export function nonSelfParticipants(note: Invited, calendars: OwnAddresses): CalendarAttendee[] {
  const others = parseAttendeeList(note?.participants).filter(({ self }) => self !== true);
  if (others.length === 0) return [];
  const own = calendars.getSelfEmails();
  return others.filter(({ email }) => !own.has(normalizeEmail(email) ?? ''));
}

/** An invitee who is known only by an address keeps the name that the person has already. */
export const keepPersonName = (requested: string, current: string | undefined): string =>
  current && requested.includes('@') ? current : requested;

/** The one other person of a call. A mailing list or a room is none. */
export function resolveOneOnOneOtherParticipant(
  note: Invited,
  { calendars, speakers }: { calendars: OwnAddresses; speakers: Pick<Speakers, 'findProfileByEmail'> },
): OneOnOneAttendee | null {
  const [other, ...more] = nonSelfParticipants(note, calendars);
  if (!other || more.length > 0 || attendeeKind(other) !== 'person') return null;
  const email = normalizeEmail(other.email);
  const invitedAs = other.displayName || other.email || '';
  const knownAs = speakers.findProfileByEmail(email)?.display_name ?? invitedAs;
  const displayName = keepPersonName(knownAs, invitedAs);
  return displayName ? { displayName, email } : null;
}

/** The user included: the count that the user set, else the invitation's. */
export function noteExpectedSpeakerCount(note: Invited, calendars: OwnAddresses): number | null {
  const stored = normalizeStoredSpeakerCount(note?.expected_speaker_count);
  if (stored !== null) return stored;
  const others = nonSelfParticipants(note, calendars).length;
  return others > 0 ? Math.min(others + 1, MAX_SPEAKER_COUNT) : null;
}
