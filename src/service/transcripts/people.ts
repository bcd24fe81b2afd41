import type { LabelPerson, LabelRowSpeaker } from '../../shared/bridge/labelRecords.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { buildParticipants } from '../../shared/transcripts/buildParticipants.ts';

export interface NoteWithPeople {
  id: number;
  participants: string | null;
  speakers: readonly LabelRowSpeaker[];
}

export interface Person extends LabelPerson {
  /** Highest first. */
  noteIds: number[];
}

interface Sighting {
  noteId: number;
  how: 'invited' | 'heard';
  name: string | null;
  email: string | null;
  profileId: number | null;
}

/** East Asian names are written without a space; those of two characters may be a family name alone. */
const FULL_NAME = /\S\s+\S|^[\p{Script=Han}\p{Script=Hangul}]{3,}$/u;

function sightingsIn(
  { id: noteId, participants, speakers }: NoteWithPeople,
  own: readonly string[],
): Sighting[] {
  const invited = buildParticipants(participants, own).filter(({ self }) => !self);
  const heard = speakers.filter(
    ({ you, name, email }) => !you && name && !(email && own.includes(email.toLowerCase())),
  );
  return [
    ...invited.map(({ name, email }): Sighting => ({ noteId, how: 'invited', name, email, profileId: null })),
    ...heard.map(
      ({ name, email, profileId }): Sighting => ({ noteId, how: 'heard', name, email, profileId }),
    ),
  ];
}

/** A first name alone identifies somebody only when nothing else does: two Annas must not become one through it. */
function identitiesOf({ name, email, profileId }: Sighting): [string, ...string[]] {
  const byName = `name:${name?.trim().toLowerCase()}`;
  const [first = byName, ...others] = [
    ...(email ? [`email:${email.toLowerCase()}`] : []),
    ...(profileId === null ? [] : [`profile:${profileId}`]),
    ...(name && FULL_NAME.test(name) ? [byName] : []),
  ];
  return [first, ...others];
}

/** Sightings that share an identity, directly or through others, are of one person. */
function groupByPerson(sightings: readonly Sighting[]): Sighting[][] {
  const parents = new Map<string, string>();
  const rootOf = (identity: string): string => {
    let root = identity;
    for (let parent = parents.get(root); parent !== undefined; parent = parents.get(root)) root = parent;
    if (root !== identity) parents.set(identity, root);
    return root;
  };
  for (const sighting of sightings) {
    const [root, ...others] = new Set(identitiesOf(sighting).map(rootOf));
    if (root) for (const other of others) parents.set(other, root);
  }
  return [...groupBy(sightings, (sighting) => rootOf(identitiesOf(sighting)[0])).values()];
}

const notesOf = (sightings: readonly Sighting[]): number[] => [
  ...new Set(sightings.map(({ noteId }) => noteId)),
];

function personOf(sightings: readonly Sighting[]): Person {
  const heard = sightings.filter(({ how }) => how === 'heard');
  const invited = sightings.filter(({ how }) => how === 'invited');
  const profiled = heard.find(({ profileId }) => profileId !== null);
  const email = sightings.find((sighting) => sighting.email)?.email ?? null;
  const profileId = profiled?.profileId ?? null;
  const noteIds = notesOf(sightings).sort((a, b) => b - a);
  return {
    key: identitiesOf({ ...sightings.reduce((first) => first), email, profileId })[0],
    name: profiled?.name ?? invited.find(({ name }) => name)?.name ?? heard[0]?.name ?? email ?? '',
    email,
    profileId,
    count: noteIds.length,
    spoke: notesOf(heard).length,
    invited: notesOf(invited).length,
    noteIds,
  };
}

/** Everybody but the user who was invited to these notes or heard in them, the most frequent first. */
export function mergePeople(notes: readonly NoteWithPeople[], selfEmails: Iterable<string>): Person[] {
  const own = [...selfEmails].map((address) => address.toLowerCase());
  return groupByPerson(notes.flatMap((note) => sightingsIn(note, own)))
    .map(personOf)
    .sort((a, b) => b.count - a.count || b.spoke - a.spoke || a.name.localeCompare(b.name));
}
