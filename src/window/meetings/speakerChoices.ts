// What a picker of speaker names offers for a query.

import type { CalendarAttendee } from '../../shared/bridge/calendarRecords.ts';
import type { SpeakerChoiceProfile } from '../../shared/meetings/view/index.ts';
import {
  displayNameFromEmail,
  isSamePerson,
  type PersonEntry,
  personFromAttendee,
  personFromProfile,
} from '../../shared/speakers/knownPeople.ts';

const SHOWN_OF_A_KIND = 5;

export const isEmailLike = (text: string): boolean => /.+@.+\..+/.test(text.trim());

/** Half an address would keep a person from being known by their invitations. */
export const isAddressOrNone = (text: string | null | undefined): boolean =>
  !text?.trim() || isEmailLike(text);

export const personFromEmail = (email: string): PersonEntry => ({
  name: displayNameFromEmail(email),
  email,
  profileId: null,
});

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
  const atHand = [
    ...attendees.map((one) => personFromAttendee(one, profiles)),
    ...known.filter(({ isHere }) => isHere).map(personFromProfile),
  ];
  const [namesake, ...namesakes] = atHand.filter(({ name }) => name.split(/[\s,]+/).some(isTyped));
  // Two of one name in one transcript would look like one person
  const isTaken = profiles.some(({ display_name, isHere }) => isHere && isTyped(display_name));
  return {
    attendees: attendees.slice(0, SHOWN_OF_A_KIND),
    known: known.slice(0, SHOWN_OF_A_KIND),
    /** Whom the query names in full, or by a name that one alone of the invited and of this meeting has. */
    named: inFull ?? (namesakes.length === 0 ? namesake : null) ?? null,
    /** Somebody who is in neither list, though perhaps a namesake is. */
    newcomer: isTaken || isTyped(inFull?.email ?? null) ? null : query.trim() || null,
    isNameTaken: Boolean(inFull),
  };
}
