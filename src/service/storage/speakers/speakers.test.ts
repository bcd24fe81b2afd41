/*
 * Tests the storage of speakers against a real database: which profile a voice sample goes to, how
 * two profiles become one, and what follows from new transcripts, purged notes and older schemas.
 * The helpers build their state through the managers and turn blobs and sets into plain arrays for
 * comparison. Literal ids such as 1 and 2 count on a fresh database, so the order in which
 * profiles and notes are made matters.
 */
import { describe, expect, it } from 'vitest';
import { toBlob, toFloat32 } from '../../../shared/speakers/voiceVector.ts';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';

const bed = storageTestBed();

const sample = (name: string, email: string | null, voice = [1, 0], id?: number) =>
  bed.database.speakers.upsertSpeakerProfile(name, email, toBlob(voice), id);
const voiceOf = ({ embedding }: { embedding: Uint8Array }) =>
  [...(toFloat32(embedding) ?? [])].map((part) => Number(part.toFixed(3)));
const members = () =>
  Object.fromEntries(
    [...bed.database.calendarGroups.getCalendarGroupMembers()].map(([group, ids]) => [group, [...ids]]),
  );

function namedInMeetingOf(group: string, profileId: number, source: 'user' | 'voices' = 'user'): number {
  const { notes, speakers, calendarGroups } = bed.database;
  const { id } = notes.saveNote('Meeting', '').note;
  notes.updateNote(id, { participants: JSON.stringify([{ email: group }]) });
  speakers.setSpeakerMapping(id, 'speaker_0', profileId, 'Named', { source });
  // Has to follow the mapping, from which the members are derived. With 'voices' as the source,
  // the naming is no evidence for the list.
  calendarGroups.refreshCalendarGroupMembersForNote(id);
  return id;
}

describe('a voice sample', () => {
  it('is blended in by its direction, however long it is', () => {
    expect(voiceOf(sample('Ann', null, [2, 0]))).toEqual([2, 0]);
    // The length of 50 has no weight: the result is the unit vector along (0.7, 0.3), whose length
    // is about 0.762, so 0.7 / 0.762 gives 0.919 and 0.3 / 0.762 gives 0.394.
    expect(voiceOf(sample('Ann', null, [0, 50]))).toEqual([0.919, 0.394]);
  });

  // Ann with an address is profile 1, Bo without one is 2. An address decides first, whatever its
  // case and the spaces around it. A name alone must match in case, so 'bo' is new, and a known
  // name with a different address is another person.
  it.each([
    ['Anne', ' ANN@a.test', { id: 1, display_name: 'Anne', email: 'ann@a.test' }],
    ['Ann', null, { id: 1, email: 'ann@a.test' }],
    ['Bo', 'bo@a.test', { id: 2, email: 'bo@a.test' }],
    ['bo', null, { id: 3 }],
    ['Ann', 'ann@b.test', { id: 3 }],
  ])('of %s <%s> goes to %o', (name, email, profile) => {
    sample('Ann', 'ann@a.test');
    sample('Bo', null);
    expect(sample(name, email)).toMatchObject(profile);
  });
});

it('makes two profiles with one address one person, who takes over names, rejections and lists', () => {
  const { speakers, speakerCorrections } = bed.database;
  const [ann] = [sample('Ann', null), sample('Ann', null), sample('Ann', null)];
  const twin = sample('A. Lee', 'ann@a.test', [0, 1]);
  const noteId = namedInMeetingOf('team@a.test', twin.id);
  namedInMeetingOf('team@a.test', ann.id);
  namedInMeetingOf('staff@a.test', twin.id);
  bed.database
    .sql('INSERT INTO speaker_profile_rejections (profile_id, embedding) VALUES (?, ?)')
    .run(twin.id, twin.embedding);

  const merged = speakers.attachEmailToProfile(ann.id, 'Ann@a.test');
  expect(speakers.getSpeakerProfiles()).toMatchObject([
    { id: ann.id, display_name: 'Ann', email: 'ann@a.test', sample_count: 4 },
  ]);
  // Weighted by samples: three of [1, 0] and one of [0, 1] make [3 / 4, 1 / 4].
  expect(voiceOf(merged)).toEqual([0.75, 0.25]);
  expect(speakers.getSpeakerMappings(noteId)).toMatchObject([
    { profile_id: ann.id, display_name: 'Ann', source: 'user' },
  ]);
  expect([...speakerCorrections.getSpeakerProfileRejections().keys()]).toEqual([ann.id]);
  expect(members()).toEqual({ 'team@a.test': [ann.id], 'staff@a.test': [ann.id] });
  expect(() => speakers.attachEmailToProfile(twin.id, null)).toThrow('Speaker profile 2 not found');
});

it('prunes the speakers that a new transcript no longer has', () => {
  const { speakers } = bed.database;
  const noteId = namedInMeetingOf('x', sample('Ann', null).id);
  speakers.saveNoteSpeakerEmbeddings(noteId, { speaker_0: toBlob([1]), speaker_1: toBlob([1]) });
  // Blank and undefined entries keep nothing. Here speaker_1 loses its embedding and had no
  // mapping; the call without a list then takes what is left of speaker_0.
  expect(speakers.pruneNoteSpeakers(noteId, ['speaker_0', '', undefined])).toEqual({
    embeddings: 1,
    mappings: 0,
  });
  expect(speakers.pruneNoteSpeakers(noteId)).toEqual({ embeddings: 1, mappings: 1 });
});

it('forgets who is on a list only with the last note in which the user said so', () => {
  const { deletedNotes } = bed.database;
  const { id } = sample('Ann', null);
  const notes = [namedInMeetingOf('team@a.test', id), namedInMeetingOf('team@a.test', id)];
  namedInMeetingOf('team@a.test', id, 'voices');
  deletedNotes.deleteNotes(notes);
  for (const noteId of notes) {
    // Notes that are deleted but not yet purged still count as evidence, and so does the second
    // after the first is purged. The third note, named by 'voices', doesn't keep Ann on the list.
    expect(members()).toEqual({ 'team@a.test': [id] });
    deletedNotes.purgeDeletedNotes([noteId]);
  }
  expect(members()).toEqual({});
});

describe('a database of an earlier version', () => {
  function reopenAfter(sql: string): void {
    // SQLite refuses to drop a column that a trigger still names, so these go before the older
    // schema is imitated.
    const triggers = "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name LIKE 'sync_mark_%'";
    for (const name of bed.database.sql(triggers).pluck().all())
      bed.database.db?.exec(`DROP TRIGGER ${name}`);
    bed.database.db?.exec(sql);
    bed.database.close();
    bed.database = new DatabaseManager(bed);
  }

  it('learns which names came from the Voices screen', () => {
    const { id } = sample('Ann', null);
    const notes = [1, 2, 3].map(() => namedInMeetingOf('x', id));
    // Just note 1 stands in an apply that is readable and not undone, beside an entry that is no
    // member. Unreadable JSON is passed over, note 2's apply was undone, and note 3 is in none.
    reopenAfter(`
      ALTER TABLE speaker_mappings DROP COLUMN source;
      INSERT INTO voice_directory_applies (profile_id, display_name, members, undone_at) VALUES
        (1, 'Ann', 'broken', NULL), (1, 'Ann', '["text", {"noteId": 1, "speakers": ["speaker_0"]}]', NULL),
        (1, 'Ann', '[{"noteId": 2, "speakers": ["speaker_0"]}]', CURRENT_TIMESTAMP)`);
    expect(notes.map((noteId) => bed.database.speakers.getSpeakerMappings(noteId)[0]?.source)).toEqual([
      'voices',
      null,
      null,
    ]);
  });

  it('learns the members of lists from the names given so far', () => {
    namedInMeetingOf('team@a.test', sample('Ann', null).id);
    // The namings and the participants of the notes are kept, which is enough to derive the table
    // again.
    reopenAfter('DROP TABLE calendar_group_members');
    expect(members()).toEqual({ 'team@a.test': [1] });
  });
});
