// Who is meant by a name or an address.
import type { CalendarAttendee } from '../bridge/calendarRecords.ts';
import { mailboxOf } from '../emailAddress.ts';
import type { SpeakerChoiceProfile } from '../meetings/view/index.ts';

export interface SpeakerChoice {
  name: string;
  email: string | null;
  profileId: number | null;
  /** Somebody else than who is known by this name. */
  isNamesake?: boolean;
}

export interface PersonEntry extends SpeakerChoice {
  /** Of a saved voice: another name renames it in every meeting. */
  currentName?: string;
}

/** "ana.lima@…" is Ana Lima. */
export function displayNameFromEmail(email: string): string {
  const local = mailboxOf(email.trim());
  const words = local.split(/[._-]+/).filter(Boolean);
  return words.length < 2
    ? local
    : words.map((word) => word.replace(/^./u, (first) => first.toUpperCase())).join(' ');
}

export const personFromProfile = ({ id, display_name, email }: SpeakerChoiceProfile): PersonEntry => ({
  name: display_name,
  email,
  profileId: id ?? null,
  currentName: id === undefined ? undefined : display_name,
});

/** By their address, and without one by their name. */
export function isSamePerson(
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
