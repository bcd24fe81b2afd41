// What a picker of speaker names offers for a query.

import type { CalendarAttendee } from '../../shared/bridge/calendarRecords.ts';
import { mailboxOf } from '../../shared/emailAddress.ts';
import type { SpeakerChoiceProfile } from '../../shared/meetings/view/index.ts';

export interface SpeakerChoice {
  name: string;
  email: string | null;
  profileId: number | null;
}

export interface PersonEntry extends SpeakerChoice {
  /** Of a saved voice: another name renames it in every meeting. */
  currentName?: string;
}

const SHOWN_OF_A_KIND = 5;

export const isEmailLike = (text: string): boolean => /.+@.+\..+/.test(text.trim());

/** Half an address would keep a person from being known by their invitations. */
export const isAddressOrNone = (text: string | null | undefined): boolean =>
  !text?.trim() || isEmailLike(text);

/** "ana.lima@…" is Ana Lima. */
export function displayNameFromEmail(email: string): string {
  const local = mailboxOf(email.trim());
  const words = local.split(/[._-]+/).filter(Boolean);
  return words.length < 2
    ? local
    : words.map((word) => word.replace(/^./u, (first) => first.toUpperCase())).join(' ');
}

export const personFromEmail = (email: string): PersonEntry => ({
  name: displayNameFromEmail(email),
  email,
  profileId: null,
});

export const personFromProfile = ({ id, display_name, email }: SpeakerChoiceProfile): PersonEntry => ({
  name: display_name,
  email,
  profileId: id ?? null,
  currentName: id === undefined ? undefined : display_name,
});

/** By their address, and without one by their name. */
function isSamePerson(
  profile: SpeakerChoiceProfile,
  { email, displayName }: Pick<CalendarAttendee, 'email' | 'displayName'>,
): boolean {
  if (profile.email && email) return profile.email.toLowerCase() === email.toLowerCase();
  const name = displayName || displayNameFromEmail(email ?? '');
  return name !== '' && profile.display_name.toLowerCase() === name.toLowerCase();
}

export function personFromAttendee(
  { email, displayName }: CalendarAttendee,
  profiles: readonly SpeakerChoiceProfile[],
): PersonEntry {
  const saved = profiles.find((profile) => isSamePerson(profile, { email, displayName }));
  if (saved) return { ...personFromProfile(saved), email };
  return { name: displayName || displayNameFromEmail(email ?? ''), email, profileId: null };
}

/** Who is known by this name, invited people first. */
export const personNamed = (
  name: string,
  participants: readonly CalendarAttendee[],
  profiles: readonly SpeakerChoiceProfile[],
): PersonEntry =>
  [
    ...participants.map((attendee) => personFromAttendee(attendee, profiles)),
    ...profiles.map(personFromProfile),
  ].find((person) => person.name === name) ?? { name, email: null, profileId: null };

export function findSpeakerChoices(
  query: string,
  participants: readonly CalendarAttendee[],
  profiles: readonly SpeakerChoiceProfile[],
) {
  const typed = query.trim().toLowerCase();
  const contains = (...texts: Array<string | null>) =>
    texts.some((text) => text?.toLowerCase().includes(typed));
  const attendees = participants.filter(({ displayName, email }) => contains(displayName, email));
  const known = profiles.filter(
    (profile) =>
      contains(profile.display_name, profile.email) &&
      !attendees.some((attendee) => isSamePerson(profile, attendee)),
  );
  const isTyped = (text: string | null) => typed !== '' && text?.toLowerCase() === typed;
  const attendee = attendees.find(({ displayName, email }) => isTyped(displayName) || isTyped(email));
  const profile = known.find(({ display_name, email }) => isTyped(display_name) || isTyped(email));
  const inFull = attendee ? personFromAttendee(attendee, profiles) : profile && personFromProfile(profile);
  const [namesake, ...namesakes] = attendees.filter(({ displayName, email }) =>
    (displayName || displayNameFromEmail(email ?? '')).split(/[\s,]+/).some(isTyped),
  );
  return {
    attendees: attendees.slice(0, SHOWN_OF_A_KIND),
    known: known.slice(0, SHOWN_OF_A_KIND),
    /** Whom the query names in full, or by a name that one alone of the invited has. */
    named: inFull ?? (namesake && namesakes.length === 0 ? personFromAttendee(namesake, profiles) : null),
    /** Somebody who is in neither list. */
    newcomer: (!inFull && query.trim()) || null,
  };
}
