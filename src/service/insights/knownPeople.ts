/*
 * Collects the names the database already has for people, from voice profiles, calendar
 * invitations and imported recordings. The first two also tie names to addresses. The imported
 * ones carry no address and serve instead to guess what the user is called, by how many recordings
 * a name appears in.
 */
import { groupBy } from '../../shared/groupBy.ts';
import { listOf, parseJson, textOf } from '../../shared/looseJson.ts';
import type { Store } from '../storage/store.ts';

interface KnownPeople {
  /** Every part of their names, in lower case. */
  names: Set<string>;
  /**
   * Keys are in lower case, so an address has to be lowered before it is looked up.
   */
  nameByEmail: Map<string, string>;
  /** What imported recordings call their owner: the name that stands in most of them. */
  ownerImported: string[];
}

interface Named {
  name: unknown;
  email: unknown;
}

/**
 * With five imported notes a name must stand in three of them, as 3 / 5 is just 0.6. With three
 * notes nobody is taken for the owner, even if one name is in all.
 */
const OWNER = { leastNotes: 4, leastShare: 0.6 };

/**
 * Newest first, so of two profiles with the same address the later one names it.
 */
const PROFILES = 'SELECT display_name AS name, email FROM speaker_profiles ORDER BY id DESC';
/**
 * Attendees that are null or not valid JSON are read as an empty list, as json_each would fail on
 * malformed text.
 */
const ATTENDEES = `
  SELECT DISTINCT attendee.value ->> 'displayName' AS name, attendee.value ->> 'email' AS email
  FROM calendar_events, json_each(iif(json_valid(attendees), attendees, '[]')) attendee WHERE attendee.type = 'object'`;
const IMPORTED_SPEAKERS = `
  SELECT transcript_meta -> '$.importedFrom.speakerNames' FROM notes
  WHERE instr(transcript_meta, 'speakerNames') AND deleted_at IS NULL AND json_valid(transcript_meta)`;

const isName = (text: string): boolean => text !== '' && !text.includes('@');

/**
 * "J. Ann-Lee" gives "ann" and "lee"; the single initial is dropped.
 */
const partsOfName = (name: string): string[] =>
  name
    .toLowerCase()
    .split(/[\s.-]+/)
    .filter(({ length }) => length >= 2)
    .map((part) => part.replace(/[^\p{L}\p{M}']/gu, ''));

/**
 * Names are made unique within each note, so that the length of a group in notesByName is a number
 * of notes.
 */
function readImportedSpeakers(store: Store): string[][] {
  const lists = store.sql<string | null>(IMPORTED_SPEAKERS).pluck().all();
  return lists
    .map((list) => listOf(parseJson(list ?? 'null')))
    .filter(({ length }) => length > 0)
    .map((names) => [...new Set(names.map((name) => textOf(name).trim()))].filter(Boolean));
}

export function knownPeople(store: Store): KnownPeople {
  const people = [PROFILES, ATTENDEES]
    .flatMap((query) => store.sql<Named>(query).all())
    .map(({ name, email }) => ({ name: textOf(name).trim(), email: textOf(email).toLowerCase() }))
    .filter(({ name }) => isName(name));
  const imported = readImportedSpeakers(store);
  const notesByName = groupBy(imported.flat().filter(isName), (name) => name);
  const isOwner = (notes: number) =>
    imported.length >= OWNER.leastNotes && notes / imported.length >= OWNER.leastShare;

  // The first to name an address wins, so a voice profile wins over an invitation
  const nameByEmail = new Map<string, string>();
  // Relies on the order of the queries above, profiles before attendees.
  for (const { name, email } of people) if (email && !nameByEmail.has(email)) nameByEmail.set(email, name);
  return {
    names: new Set([...people.map(({ name }) => name), ...notesByName.keys()].flatMap(partsOfName)),
    nameByEmail,
    ownerImported: [...notesByName].filter(([, notes]) => isOwner(notes.length)).map(([name]) => name),
  };
}
