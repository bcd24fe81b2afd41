import { expect, it } from 'vitest';
import { attendeeKind, type StoredAttendee } from './attendeeKinds.ts';
import { hasOtherAttendees } from './attendees.ts';

it.each<[StoredAttendee, string]>([
  [{ email: 'team@a.test', kind: 'group', self: true }, 'person'],
  [{ email: ' Staff@a.test', displayName: 'Ann' }, 'group'],
  [{ email: 'team-a@a.test' }, 'person'],
  [{ email: 'x@a.test', displayName: 'Ops-Team 2' }, 'group'],
  [{ email: 'x@a.test', displayName: 'Teamwork Partners' }, 'person'],
  [{ email: 'ann@design.test', displayName: 'Ann@design.test' }, 'person'],
  [{ email: 'c_1@resource.calendar.google.com', displayName: 'Board room' }, 'resource'],
  [{ email: 'c_1@resource.calendar.google.com', kind: 'group' }, 'group'],
])('takes %o for a %s', (attendee, kind) => expect(attendeeKind(attendee)).toBe(kind));

it.each([
  ['[{"self":true}]', 5, false],
  ['[{"self":true},{}]', 0, true],
  ['{"self":false}', 1, false],
  [null, 2, true],
])('sees others in %s with a count of %d: %s', (attendees, attendees_count, expected) => {
  expect(hasOtherAttendees({ attendees, attendees_count })).toBe(expected);
});
