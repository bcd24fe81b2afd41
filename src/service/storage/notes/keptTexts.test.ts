/*
 * Checks when a change to a note leaves a copy of the replaced texts in Recently deleted, and what
 * happens when such a copy is taken back. The first tests vary who writes and what is lost, the
 * middle ones take texts back after further edits, sharing or renaming, and the last ones cover
 * long typed-over texts, a random mix of writers and the window channels. Nearly all go through
 * `updateNote`, whose `keptId` names the copy, and hand that id to `takeBackTexts`. `kept` then
 * reads all of Recently deleted, so a surplus copy fails a test as surely as a missing one.
 */
import { expect, test } from 'vitest';
import type { DeletedNoteItem, NoteItem, NoteWriteOptions } from '../../../shared/bridge/noteRecords.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { idleNeighbours } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { createNotes } from './createNotes.ts';
import type { NoteChanges, NoteWrite } from './notes.ts';

const bed = storageTestBed();
/**
 * Gives the lines as the JSON text that a note stores. `source` comes first, so a line may bring
 * its own.
 */
const spoken = (...lines: object[]) => JSON.stringify(lines.map((line) => ({ source: 'mic', ...line })));

/**
 * The transcript holds two kinds of user work, a named speaker and a corrected line, so that the
 * cases can lose either one.
 */
const DIARY: NoteChanges = {
  title: 'Diary',
  content: 'Monday, rain\n\nTuesday, sun',
  enhanced_content: 'Rain, then sun',
  transcript: spoken({ text: 'Hello', speakerName: 'Ana' }, { text: 'We pay in May', textEdited: true }),
};

/**
 * Filling an empty note replaces nothing, so this leaves no copy that `kept` would count.
 */
function madeDiary(): number {
  const { id } = bed.database.notes.saveNote('', '').note;
  bed.database.notes.updateNote(id, DIARY);
  return id;
}

/** What lies in Recently deleted, in the order in which it came there. */
const kept = (): NoteItem[] =>
  bed.database.deletedNotes
    .getDeletedNotes()
    .toReversed()
    .flatMap(({ id }: DeletedNoteItem) => bed.database.notes.getNote(id) ?? []);

/**
 * Names no origin, so the change counts as made by somebody other than the user at the keys.
 */
const outside: NoteWrite = {};
const typing: NoteWrite = { origin: 'typing' };
const recording: NoteWrite = { origin: 'recording' };
const meeting: NoteWrite = { origin: 'meeting' };

// Each case gives the writer, the change, and what the copy must hold beyond a blank one. `{}`
// means a copy that holds nothing but the old title, and null means no copy at all.
test.each<[string, NoteWrite, NoteChanges, Partial<NoteItem> | null]>([
  ['another text', outside, { content: 'A diary' }, { content: 'Monday, rain\n\nTuesday, sun' }],
  ['no text', outside, { enhanced_content: null }, { enhanced_content: 'Rain, then sun' }],
  ['a text without a line', outside, { content: 'Monday, rain' }, { content: DIARY.content as string }],
  [
    'lines that changed places',
    outside,
    { content: 'Tuesday, sun\nMonday, rain' },
    { content: DIARY.content as string },
  ],
  ['a longer text', outside, { content: 'July\nMonday, rain, 12 mm\nand\nTuesday, sun' }, null],
  ['the same text', outside, { content: DIARY.content, folder_id: null }, null],
  ['another name', outside, { title: 'Log' }, {}],
  ['the same name', outside, { title: 'Diary ' }, null],
  [
    'a transcript without its names',
    outside,
    { transcript: spoken({ text: 'Hello' }, { text: 'We pay in May' }) },
    { transcript: DIARY.transcript as string },
  ],
  ['the user’s own keys', typing, { content: '', enhanced_content: 'x', title: 'y' }, null],
  ['a recording', recording, { transcript: spoken({ text: 'More' }) }, null],
  [
    'a pass that keeps what the user wrote',
    meeting,
    { transcript: spoken({ text: 'Hello Ana' }, { text: 'We pay' }, { text: 'in May' }) },
    null,
  ],
  [
    'a pass that does not',
    meeting,
    { transcript: spoken({ text: 'Hello' }) },
    { transcript: DIARY.transcript as string },
  ],
])('%s replaces only what nobody would miss, or leaves a copy', (_case, write, changes, copy) => {
  const id = madeDiary();
  const { keptId } = bed.database.notes.updateNote(id, changes, write);
  // A copy holds only the texts that were replaced. When `enhanced_content` alone is lost, the
  // copy's `content` stays empty, though the note has one.
  const blank = { title: 'Diary (earlier version)', content: '', enhanced_content: null, transcript: null };
  expect(kept()).toMatchObject(copy ? [{ id: keptId, ...blank, ...copy }] : []);
  // The caller learns of a copy exactly when there is one.
  expect(keptId === undefined).toBe(copy === null);
});

test('one act leaves one copy of what stood there before it, and the next act another', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  // Changes with the same `act` belong together, as the steps of one piece of work.
  const write = (act: string, changes: NoteChanges) => notes.updateNote(id, changes, { act }).keptId;
  const first = write('a', { content: 'A' });
  // `A` was written by the act itself, so replacing it with `B` keeps nothing. The first loss of
  // `enhanced_content` joins the copy that is already there.
  expect([write('a', { content: 'B' }), write('a', { enhanced_content: 'C' })]).toEqual([first, first]);
  const texts = { content: DIARY.content, enhanced_content: DIARY.enhanced_content };
  expect(kept()).toMatchObject([texts]);
  // The user's text now stands where the act had written. The act's next change must therefore
  // keep `Mine` in a second copy, though its name is still `a`.
  notes.updateNote(id, { content: 'Mine' }, typing);
  write('a', { content: 'D' });
  // Another act replaces `D`, which makes the third copy.
  write('b', { content: 'E' });
  expect(kept()).toMatchObject([texts, { content: 'Mine' }, { content: 'D' }]);
});

test('what was replaced comes back, and what had replaced it is kept instead', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  const { keptId = 0 } = notes.updateNote(id, {
    title: 'Log',
    content: 'A',
    enhanced_content: 'B',
    enhancement_prompt: 'C',
  });
  // Typed after the copy was made and in a field that the copy does not hold, so the transcript
  // stays empty when the rest comes back.
  notes.updateNote(id, { transcript: null }, typing);
  // A chat offers it as long as it stands there
  for (let time = 0; time < 2; time++) {
    // The second round finds the old texts in place already and must not swap them out again.
    expect(notes.takeBackTexts(keptId).note).toMatchObject({ ...DIARY, transcript: null });
    // Texts change places: the same copy, under the same id, now holds what had replaced the
    // diary.
    expect(kept()).toMatchObject([
      { id: keptId, content: 'A', enhanced_content: 'B', enhancement_prompt: 'C' },
    ]);
  }
  const emptied = notes.updateNote(id, { content: '' }).keptId ?? 0;
  notes.takeBackTexts(emptied);
  // The note held an empty text, which is not worth keeping, so the copy goes on holding the old
  // one instead of being emptied.
  expect([id, emptied].map((each) => notes.getNote(each)?.content)).toEqual([DIARY.content, DIARY.content]);
  const long = 'An answer. '.repeat(30);
  notes.takeBackTexts(notes.updateNote(id, { content: long }).keptId ?? 0);
  // The long answer moves into the copy by the swap and must not be kept a second time for its
  // length.
  expect(kept().filter(({ content }) => content === long)).toHaveLength(1);
  const { id: other } = notes.saveNote('Other', 'x').note;
  // None of these is a copy: the note itself, another note, and an id that does not exist.
  for (const unknown of [id, other, 99]) expect(notes.takeBackTexts(unknown).success).toBe(false);
});

test('what was written since stays, with the old texts below it', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  // Loses one line from each text: `Tuesday, sun`, `, then sun` and the corrected line of the
  // transcript.
  const { keptId = 0 } = notes.updateNote(
    id,
    {
      content: 'Monday, rain\n\nWet',
      enhanced_content: 'Rain',
      transcript: spoken({ text: 'Hello', speakerName: 'Ana' }),
    },
    { act: 'a' },
  );
  const later = spoken({ text: 'Hello', speakerName: 'Anna' }, { text: 'Bye' });
  // The user types on in the very line that the act had written, so the old content cannot simply
  // take its place. `enhanced_content` is left alone and can.
  notes.updateNote(id, { content: 'Monday, rain\n\nWet, and windy', transcript: later }, typing);
  for (let time = 0; time < 2; time++) {
    // What the note lacks is added below what it has. `Monday, rain` is still there and does not
    // come twice.
    const { note, isBelow } = notes.takeBackTexts(keptId);
    expect(note).toMatchObject({
      title: 'Diary',
      content: 'Monday, rain\n\nWet, and windy\n\nTuesday, sun',
      enhanced_content: DIARY.enhanced_content,
    });
    // The newer name `Anna` wins over `Ana`, and the lost line follows after `Bye`.
    expect(JSON.parse(note?.transcript ?? '')).toMatchObject([
      { text: 'Hello', speakerName: 'Anna' },
      { text: 'Bye' },
      { text: 'We pay in May', textEdited: true },
    ]);
    // The second time nothing is missing any more, so nothing is put below.
    expect(isBelow).toBe(time === 0 || undefined);
  }
  // Only `enhanced_content` changed places. The other two texts were merged into the note, so the
  // copy need not hold them any longer.
  expect(kept()).toMatchObject([{ content: '', enhanced_content: 'Rain', transcript: null }]);
});

// A list or task mark does not make another line, but a sign before a number does: `-5 degrees` is
// not `5 degrees`, so both stay.
test.each([
  ['- [ ] Call Ana', '- \\[Call Ana', '- [ ] Call Ana'],
  ['5 degrees', '-5 degrees', '5 degrees\n\n-5 degrees'],
  ['49 170 5551234', '+49 170 5551234', '49 170 5551234\n\n+49 170 5551234'],
])('no line comes twice of which only the mark before it was another: "%s"', (now, before, after) => {
  const { notes } = bed.database;
  const { note } = notes.saveNote('Diary', now);
  // Makes the copy directly, so that the note's present text and the kept one can be chosen
  // freely.
  const keptId = notes.kept.keep({ ...note, content: before }, ['content'], 'sync', {});
  expect(notes.takeBackTexts(keptId).note).toMatchObject({ content: after });
});

test('what was written since beside a change stays in its place when that is taken back', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  const changed = 'Monday, snow\n\nTuesday, sun\n\nWednesday, fog';
  const { keptId = 0 } = notes.updateNote(id, { content: changed }, { act: 'a' });
  // Two edits by hand: one within a line that the act left alone, one as a new line below a line
  // that it changed.
  const typed = changed.replace('sun', 'sun, 20 degrees').replace('snow', 'snow\n\nBy hand');
  notes.updateNote(id, { content: typed }, typing);
  const { note, isBelow } = notes.takeBackTexts(keptId);
  // Only the act's own changes are undone: `snow` turns back into `rain` and the line with `fog`
  // goes. Both edits by hand stay where they were made, so nothing has to go below.
  expect([note?.content, isBelow]).toEqual([
    'Monday, rain\n\nBy hand\n\nTuesday, sun, 20 degrees',
    undefined,
  ]);
  // The copy now holds the whole text as it stood before, with the edits by hand and the act's
  // lines.
  expect(kept()).toMatchObject([{ id: keptId, content: typed }]);
});

test('the names of its speakers come back with a transcript, and who is the same in both stays known', () => {
  const id = madeDiary();
  const { notes, speakers } = bed.database;
  const { keptId = 0 } = notes.updateNote(id, { transcript: spoken({ text: 'Bye' }) });
  // `s1` has another name on each side and must change places. `s2` is `Cy` on both, and only the
  // note's own row knows a similarity.
  speakers.setSpeakerMapping(id, 's1', null, 'Bea');
  speakers.setSpeakerMapping(id, 's2', null, 'Cy', { source: 'user', similarity: 0.9 });
  speakers.setSpeakerMapping(keptId, 's1', null, 'Ana');
  speakers.setSpeakerMapping(keptId, 's2', null, 'Cy');
  notes.takeBackTexts(keptId);
  const names = [id, keptId].map((noteId) => notes.getSpeakerNames(noteId).get('s1'));
  expect(names).toEqual(['Ana', 'Bea']);
  // A row taken over from the copy would have lost the 0.9.
  expect(speakers.getSpeakerMappings(id)).toContainEqual(
    expect.objectContaining({ speaker_id: 's2', similarity: 0.9 }),
  );
});

test('says that no name is back whose lines a pass has written anew since', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  // The words and the name stay the same for each timestamp, so two results differ only in when
  // the line was spoken.
  const said = (timestamp: number) =>
    spoken({ timestamp, text: 'Hello', speakerName: 'Cy', speakerLocked: true, speakerStatus: 'locked' });
  const note = { ...(notes.getNote(id) as NoteItem), transcript: said(1) };
  // Records a loss of names alone: `Bea` had become `Ana`, and no line was lost.
  const keptId = notes.kept.keep(note, ['transcript'], 'sync', {}, { names: { Bea: 'Ana' }, lines: [] });
  notes.updateNote(id, { transcript: said(2) }, meeting);
  // The pass has replaced the line to which the name belonged, so nothing can come back, and the
  // answer must not claim that it did.
  expect(notes.takeBackTexts(keptId).success).toBe(false);
});

test('an act that writes on is taken back as a whole', () => {
  const id = madeDiary();
  const { notes } = bed.database;
  const { keptId = 0 } = notes.updateNote(id, { content: 'A' }, { act: 'a' });
  notes.updateNote(id, { enhanced_content: 'B' }, { act: 'a' });
  notes.updateNote(id, { content: 'C' }, { act: 'a' });
  // One id brings back both texts, although the second was lost only in a later step, and skips
  // `A`, which the act itself had written.
  expect(notes.takeBackTexts(keptId)).toMatchObject({ note: DIARY });
});

test('what its user has written into a restored copy stays there', () => {
  const id = madeDiary();
  const { notes, deletedNotes } = bed.database;
  const { keptId = 0 } = notes.updateNote(id, { content: 'A' }, { act: 'a' });
  // Once restored, the copy is a note like others that the user may write in. Deleting it again
  // does not make it the act's copy once more.
  deletedNotes.restoreNote(keptId);
  notes.updateNote(keptId, { enhanced_content: 'Mine' }, typing);
  deletedNotes.deleteNotes([keptId]);
  // The same act loses another text. Put into the old copy, it would overwrite `Mine`, so it needs
  // a copy of its own.
  notes.updateNote(id, { enhanced_content: 'B' }, { act: 'a' });
  notes.takeBackTexts(keptId);
  // The contents matter here, not the order of the copies.
  expect(kept()).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ content: 'A', enhanced_content: 'Mine' }),
      expect.objectContaining({ enhanced_content: DIARY.enhanced_content }),
    ]),
  );
});

test('nothing that was private comes back into a note that others read by now', () => {
  const { notes, containers } = bed.database;
  const id = madeDiary();
  // This copy is made while the note is still private.
  const { keptId = 0 } = notes.updateNote(id, { content: 'A diary' });
  const folderId = containers.createFolder('Launch').folder?.id ?? 0;
  bed.database.sql("UPDATE folders SET shared_space_id = 'team' WHERE id = ?").run(folderId);
  notes.updateNote(id, { folder_id: folderId });
  // Stands in for a finished sync: the note now counts as known in the shared space `team`.
  bed.database
    .sql("INSERT INTO sync_versions (kind, local_id, names, space) VALUES ('note', ?, '[]', 'team')")
    .run(notes.getNote(id)?.client_note_id);
  // Taking it back would show the private diary to everyone who reads the folder.
  expect(notes.takeBackTexts(keptId).success).toBe(false);

  // This copy is made after sharing, so it holds nothing that the others have not been able to
  // read.
  const shared = notes.updateNote(id, { content: 'A log' }).keptId ?? 0;
  notes.updateNote(id, { folder_id: null });
  // The way from shared to private is open: the note has left the folder, and its shared text may
  // return.
  expect(notes.takeBackTexts(shared).note?.content).toBe('A diary');
  expect(notes.getNote(shared)).toMatchObject({ content: 'A log', folder_id: null });
});

test('a name that the user has given since stays when a text comes back', () => {
  const { notes } = bed.database;
  const renamed = (changes: NoteChanges, later?: NoteChanges): NoteItem | undefined => {
    const id = madeDiary();
    const { keptId = 0 } = notes.updateNote(id, changes, { act: 'a' });
    // The act has changed the title to `Log` and the user then to `Mine`. Taking back the act must
    // not touch what came after it.
    notes.updateNote(id, { title: 'Mine' }, typing);
    if (later) notes.updateNote(id, later, { act: 'a' });
    return notes.takeBackTexts(keptId).note;
  };
  expect(renamed({ title: 'Log', content: 'A' })).toMatchObject({ ...DIARY, title: 'Mine' });
  expect(renamed({ title: 'Log' })).toMatchObject({ ...DIARY, title: 'Mine' });
  // The act's later write joins in after the user's, which must not make the title count as the
  // act's again.
  expect(renamed({ title: 'Log', content: 'A' }, { content: 'B' })).toMatchObject({
    ...DIARY,
    title: 'Mine',
  });
});

test('a long text that goes with one key is kept, once', () => {
  // Makes 260 characters, long enough to count as a loss even when the user's own key removes
  // them.
  const content = 'We moved the bench first. '.repeat(10);
  const { id } = bed.database.notes.saveNote('Diary', content).note;
  // Empties the note, types, pastes the text back, adds to it and cuts it down. Only the first of
  // these steps may lead to a copy, so exactly one is there at the end.
  for (const text of ['', content, 'N', 'Now', content, `${content}More`, content.slice(0, 100)])
    bed.database.notes.updateNote(id, { content: text }, typing);
  expect(kept()).toMatchObject([{ content }]);
});

// What counts is whether the words are still there, not whether the text is the same: a list mark
// on each line or new words at both ends lose nothing.
test.each([
  ['another text was pasted over it', 'Flour, onions, paper for the printer. '.repeat(10), true],
  ['it became a list', `- ${'We moved the bench first.\n- The glue was dry by ten.\n- '.repeat(5)}`, false],
  [
    'both of its ends were changed',
    `So: ${'We moved the bench first. The glue was dry by ten. '.repeat(5)}!`,
    false,
  ],
])('a long text is kept where %s: %s', (_what, text, isKept) => {
  const content = 'We moved the bench first. The glue was dry by ten. '.repeat(5);
  const { id } = bed.database.notes.saveNote('Diary', content).note;
  bed.database.notes.updateNote(id, { content: text }, typing);
  expect(kept()).toMatchObject(isKept ? [{ content }] : []);
});

test('a page that goes with one key out of a longer text is kept, unless it is pasted elsewhere', () => {
  // Each line names its month and day, so no page shares a line with another.
  const pages = ['May', 'June', 'July'].map((month) =>
    Array.from(
      { length: 30 },
      (_, day) => `${month} ${day}, the glue for board ${month}${day} was dry.`,
    ).join('\n'),
  );
  const [may, june, july] = pages;
  const { id } = bed.database.notes.saveNote('Diary', pages.join('\n\n')).note;
  const type = (...texts: unknown[]) =>
    bed.database.notes.updateNote(id, { content: texts.join('\n\n') }, typing);
  type(may, july);
  // June is gone, and the copy holds the whole text from before, not June alone.
  expect(kept()).toMatchObject([{ content: pages.join('\n\n') }]);
  type(may, july, june);
  // June stands in the note again, only further down. Nothing is lost any more, so the copy goes
  // too.
  expect(kept()).toEqual([]);
  // Now July is lost, and the new copy has the order in which the pages stood last.
  type(may, 'x', june);
  expect(kept()).toMatchObject([{ content: [may, july, june].join('\n\n') }]);
  // Cuts June down as well. The copy from the step before still has all of it, so no second one is
  // needed.
  type(may, june?.slice(0, 600));
  expect(kept()).toHaveLength(1);
});

test('no line is lost, whoever writes, takes back and types in whatever order', () => {
  const { notes } = bed.database;
  // A fixed seed gives the same sequence of steps in each run, so a failure can be repeated. The
  // products stay below 2^53 and are exact.
  let seed = 7;
  const pick = <Entry>(...entries: Entry[]): Entry => {
    seed = (seed * 16_807) % 2_147_483_647;
    return entries[seed % entries.length] as Entry;
  };
  const { id } = notes.saveNote('Note', '').note;
  const [lines, copies]: [string[], number[]] = [[], []];
  const textsIn = (note: NoteItem | null) => `${note?.content}\n${note?.enhanced_content}`;
  for (let step = 0; step < 200; step++) {
    const [name, line] = [pick('content' as const, 'enhanced_content' as const), `line ${step}`];
    const before = notes.getNote(id)?.[name];
    // Functions, so that only the chosen writer runs. `keys` adds to the text, `stranger` replaces
    // it, `eraser` empties it under one of three act names that recur, and `undo` takes back some
    // earlier copy.
    const writers = {
      keys: () => notes.updateNote(id, { [name]: before ? `${before}\n${line}` : line }, typing),
      stranger: () => notes.updateNote(id, { [name]: line }),
      eraser: () => notes.updateNote(id, { [name]: '' }, { act: `act ${step % 3}` }),
      // The 0 gives `undo` something to draw while there is no copy yet; it names none and is
      // refused.
      undo: () => notes.takeBackTexts(pick(...copies, 0)),
    };
    // `keys` stands here twice, so about two steps in five are typed and there is text to lose.
    const writer = pick('keys', 'keys', 'stranger', 'eraser', 'undo') as keyof typeof writers;
    const { keptId } = writers[writer]();
    if (keptId) copies.push(keptId);
    if (writer === 'keys' || writer === 'stranger') lines.push(line);
  }
  // A line may be in either text of the note or of a copy; where it is does not matter.
  const there = new Set([notes.getNote(id), ...kept()].flatMap((note) => textsIn(note).split('\n')));
  expect(lines.filter((line) => !there.has(line))).toEqual([]);
});

test('a copy of a note without a name bears its first words', () => {
  // `Untitled Note` counts as no name. The copy takes the first line instead, without its heading
  // mark.
  const { id } = bed.database.notes.saveNote('Untitled Note', '# Tent and stove\nmats').note;
  bed.database.notes.updateNote(id, { content: '' });
  expect(kept()).toMatchObject([{ title: 'Tent and stove (earlier version)' }]);
});

test('windows hear of a copy, and keep what its note does not take any more', async () => {
  const { hub, call, pushed } = fakeHub();
  createNotes({ ...bed, neighbours: idleNeighbours, hub });
  const id = madeDiary();
  const update = (changes: NoteChanges, options?: NoteWriteOptions) =>
    call('updateNote', id, changes, options) as { keptId?: number };
  // The window says that the user typed this, so the short text goes without a copy.
  expect(update({ content: '' }, { origin: 'typing' }).keptId).toBeUndefined();
  const { keptId } = update({ enhanced_content: 'Hello' });
  expect(call('takeBackNoteTexts', keptId)).toMatchObject({
    note: { enhanced_content: DIARY.enhanced_content },
  });
  // Another device saves while somebody types on here
  for (const content of ['Theirs', 'Theirs, and', 'Theirs, and more']) call('keepNoteTexts', id, { content });
  // Note 99 does not exist, yet what was typed for it is kept under the title that came with it.
  call('keepNoteTexts', 99, { title: 'Gone', content: 'Typed' });
  expect(kept()).toMatchObject([
    { enhanced_content: 'Hello' },
    { content: 'Theirs, and more' },
    { title: 'Gone (earlier version)', content: 'Typed' },
  ]);
  // Pushes may wait until the answer is out, so one turn of the timers passes before they are
  // checked.
  await new Promise((done) => setTimeout(done));
  expect(pushed.map(([name]) => name)).toContain('onDeletedNotesChanged');
});
