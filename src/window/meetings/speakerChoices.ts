// What a picker of speaker names offers for a query.

import type { CalendarAttendee } from '../../shared/bridge/calendarRecords.ts';
import type { SpeakerChoiceProfile } from '../../shared/meetings/view/index.ts';
import { foldLetters } from '../../shared/search/letters.ts';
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

/** Somebody who may be meant. */
export interface PersonOption {
  person: PersonEntry;
  label: string;
  /** How surely: the whole name was typed, or the beginning of a word of it, at best of somebody who is at hand. */
  fit: 'whole' | 'at-hand' | 'begun' | 'none';
}

const FITS: ReadonlyArray<PersonOption['fit']> = ['whole', 'at-hand', 'begun', 'none'];

const bestFirst = (options: readonly PersonOption[]): PersonOption[] =>
  options.toSorted((one, other) => FITS.indexOf(one.fit) - FITS.indexOf(other.fit));

const spaced = (text: string): string => ` ${text.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')}`;

/** Whoever types another name for somebody doesn't mean the one that they have: `current`. */
export function findSpeakerChoices(
  query: string,
  participants: readonly CalendarAttendee[],
  profiles: readonly SpeakerChoiceProfile[],
  current?: string,
) {
  const text = query.trim();
  const typed = foldLetters(text);
  const isSpelledAnew = text !== current && typed === foldLetters(current ?? '');

  function find(person: PersonEntry, label: string | null, isAtHand = false): PersonOption[] {
    const names = [label, person.name, person.email].map((name) => foldLetters(name?.trim() ?? ''));
    if (!names.some((name) => name.includes(typed))) return [];
    const option = { person, label: label || person.email || person.name };
    if (!typed || isSpelledAnew || (person.name === current && text !== current))
      return [{ ...option, fit: 'none' }];
    if (names.includes(typed)) return [{ ...option, fit: 'whole' }];
    const isBegun = names.some((name) => spaced(name).includes(spaced(typed)));
    return [{ ...option, fit: isBegun ? (isAtHand ? 'at-hand' : 'begun') : 'none' }];
  }

  const attendees = bestFirst(
    participants.flatMap((attendee) =>
      find(personFromAttendee(attendee, profiles), attendee.displayName, true),
    ),
  );
  const known = bestFirst(
    profiles
      .filter((profile) => !participants.some((attendee) => isSamePerson(profile, attendee)))
      .flatMap((profile) => find(personFromProfile(profile), profile.display_name, profile.isHere)),
  );
  const [likely] = bestFirst([...attendees.slice(0, 1), ...known.slice(0, 1)]);
  const isNameTaken = likely?.fit === 'whole';
  // Two of one name in one transcript would look like one
  const isTaken = profiles.some(
    ({ display_name: name, isHere }) =>
      isHere && (name === current ? name === text : foldLetters(name) === typed),
  );
  const isKnownAddress = isNameTaken && foldLetters(likely.person.email ?? '') === typed;
  return {
    attendees: attendees.slice(0, SHOWN_OF_A_KIND),
    known: known.slice(0, SHOWN_OF_A_KIND),
    /** Whom the query most likely means. */
    likely: likely && likely.fit !== 'none' ? likely : null,
    /** Somebody who is in neither list, though perhaps a namesake is. */
    newcomer: isTaken || isKnownAddress ? null : text || null,
    isNameTaken,
  };
}
