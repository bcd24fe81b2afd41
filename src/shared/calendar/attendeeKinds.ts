import type { CalendarAttendee } from '../bridge/calendarRecords.ts';

/** An attendee as stored lists hold it: rows of older versions and of other devices may lack any field. */
export type StoredAttendee = Partial<CalendarAttendee>;

export const ATTENDEE_KINDS = Object.freeze({ PERSON: 'person', GROUP: 'group', RESOURCE: 'resource' });
export type AttendeeKind = (typeof ATTENDEE_KINDS)[keyof typeof ATTENDEE_KINDS];

/** They name a team, a department or a list, and never a person. */
export const GROUP_WORDS: ReadonlySet<string> = new Set(
  (
    'all board committee council department dept design engineering everyone exec execs executive executives ' +
    'finance group groups leaders leadership leads marketing operations product staff support team teams'
  ).split(' '),
);

const RESOURCE_DOMAIN = 'resource.calendar.google.com';

export const normalizeEmail = (email: unknown): string | null =>
  (typeof email === 'string' && email.trim().toLowerCase()) || null;

/** "Person" is never stored: some calendars call every attendee one, so it proves nothing. */
export const storedKind = (kind: unknown): Pick<CalendarAttendee, 'kind'> =>
  kind === ATTENDEE_KINDS.GROUP || kind === ATTENDEE_KINDS.RESOURCE ? { kind } : {};

export function looksLikeGroupAttendee(attendee: StoredAttendee | null | undefined): boolean {
  if (!attendee || attendee.self === true) return false;
  if (GROUP_WORDS.has(normalizeEmail(attendee.email)?.split('@')[0] ?? '')) return true;
  const name = typeof attendee.displayName === 'string' ? attendee.displayName.trim().toLowerCase() : '';
  if (name.includes('@') || name === normalizeEmail(attendee.email)) return false;
  return name.split(/[^a-z]+/).some((word) => GROUP_WORDS.has(word));
}

/** Leans towards "person": a group rules nobody out, and a resource never speaks. */
export function attendeeKind(attendee: StoredAttendee | null | undefined): AttendeeKind {
  if (!attendee || attendee.self === true) return ATTENDEE_KINDS.PERSON;
  const { kind } = storedKind(attendee.kind);
  if (kind) return kind;
  if (normalizeEmail(attendee.email)?.endsWith(`@${RESOURCE_DOMAIN}`)) return ATTENDEE_KINDS.RESOURCE;
  return looksLikeGroupAttendee(attendee) ? ATTENDEE_KINDS.GROUP : ATTENDEE_KINDS.PERSON;
}
