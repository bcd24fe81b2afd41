/*
 * Runs the word search over notes and dictations against a real database from the test bed, from
 * the cutting of a query to the passage that a hit shows. Notes go in through `add` or
 * `addMeeting`, and `search` brings the word index up to date before it asks and hands on the
 * titles in ranked order. Tests of passages and previews call the search classes themselves. The
 * exact lists expected here hold only if no note of an earlier test is left in the database.
 */
import { expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { buildNoteSearchQuery } from './noteSearchQuery.ts';

const bed = storageTestBed();
const add = (title: string, content = '', folderId: number | null = null) =>
  bed.database.notes.saveNote(title, content, 'personal', null, null, folderId).note.id;
/**
 * The segments carry a speaker id but no `speakerName`. So a name before the words can come only
 * from `speaker_mappings` or the numbered fallback, and `firstWordsOf` passes these lines over.
 */
function addMeeting(title: string, ...lines: string[]): number {
  const id = add(title);
  const transcript = JSON.stringify(lines.map((text) => ({ text, speaker: 'speaker_0', source: 'system' })));
  bed.database.notes.updateNote(id, { transcript });
  return id;
}
/** A search itself reads what is new for a moment only. */
async function search(...question: [unknown, number?, (number | null)?, (number | null)?]) {
  // Long transcripts and a thousand notes may take longer to index than a search waits. Without
  // this step a missing hit could mean an index that lags rather than a wrong ranking.
  await bed.database.words.index.catchUpInTurns();
  return (await bed.database.noteSearch.searchNotes(...question)).map(({ title }) => title);
}

// Words are folded, quoted and marked as prefixes; the quotes keep a typed OR from being an
// operator of the full-text query. Chinese is cut into overlapping pairs, so 会议记录 becomes 会议, 议记
// and 记录, while a single 会 stays as it is. What has no letters or digits, or is no string, adds
// nothing.
test.each<[typed: unknown, query: string]>([
  ["don't e-mail", '"don"* "t"* "e"* "mail"*'],
  ['3.5 _x R&D', '"3"* "5"* "x"* "r"* "d"*'],
  ['cafe\u0301 Straße', '"cafe"* "strasse"*'],
  ['会议记录 会', '"会议"* "议记"* "记录"* "会"*'],
  ['\u0301 __ 🎉 "OR" *', '"or"*'],
  [42, ''],
])('%j is asked as %s', (typed, query) => expect(buildNoteSearchQuery(typed)).toBe(query));

/** A home in which everybody writes his own language. */
const HOME: ReadonlyArray<[title: string, text: string, spoken?: string]> = [
  [
    'Budget',
    'What we may spend next year, and on what: rooms, people, travel, and a good deal more than that.',
  ],
  ['Ideas', 'budget'],
  ['Call on Monday', '', 'Northlight offered us forty boards for four thousand two hundred.'],
  ['Mietvertrag', 'Ab Juli'],
  ['Post', 'Der Arbeitsvertrag liegt bei.'],
  ['Umzug', 'In die Lange Straße 5, Übergabe am Montag'],
  ['Herr Grünwald', 'Rechnung über 3.870,50 €, Telefon 0170 555 12 34'],
  ['Frau Schroeder', ''],
  ['Musée', 'Une œuvre prêtée pour l’été'],
  ['Reunión', 'El año que viene, mañana por la tarde'],
  ['Bollette', "La bolletta dell'acqua è più cara, perché piove poco"],
  ['Lição', 'A avó traz o pão e a informação'],
  ['Рынок', 'Продажа ёлок начнётся в декабре'],
  ['Звонок', '', 'Мы согласовали бюджет на следующий год'],
  ['الميزانية', 'أرقام السنة القادمة'],
  ['اجتماع', 'تحدثنا عن الفريق والمشروع مع أحمد'],
  ['プロジェクト', '来週の会議でサーバーの話をする'],
  ['周一', '今天的会议记录和预算'],
  ['董事', '下週的會議要討論預算'],
  ['Toplantı', 'IŞIK ve Işıl geldi'],
];

// The whole of HOME is in the store for each row, so a hit must also beat the notes in other
// languages. Spellings meet from both sides: "gruenwald" finds Grünwald, and "Schröder" finds
// Schroeder. Digits match across their separators, as "3870" does in 3.870,50.
test.each([
  ['en', 'budget', 'Budget'],
  ['en', 'who offered us the boards', 'Call on Monday'],
  ['en', 'Northlight four thousand', 'Call on Monday'],
  ['de', 'vertrag', 'Mietvertrag'],
  ['de', 'arbeitsvertrag', 'Post'],
  ['de', 'strasse ubergabe', 'Umzug'],
  ['de', 'gruenwald', 'Herr Grünwald'],
  ['de', 'Schröder', 'Frau Schroeder'],
  ['de', '3870', 'Herr Grünwald'],
  ['de', '0170/5551234', 'Herr Grünwald'],
  ['fr', 'oeuvre ete', 'Musée'],
  ['es', 'reunion', 'Reunión'],
  ['es', 'manana ano', 'Reunión'],
  ['it', 'acqua perche', 'Bollette'],
  ['pt', 'licao', 'Lição'],
  ['pt', 'informacao pao', 'Lição'],
  ['ru', 'елок', 'Рынок'],
  ['tr', 'ışık', 'Toplantı'],
  ['ru', 'Бюджет', 'Звонок'],
  ['ar', 'ميزانية', 'الميزانية'],
  ['ar', 'مشروع', 'اجتماع'],
  ['ar', 'المشروع احمد', 'اجتماع'],
  ['ja', '会議', 'プロジェクト'],
  ['ja', 'ｻｰﾊﾞｰ', 'プロジェクト'],
  ['zh-CN', '会议记录', '周一'],
  ['zh-CN', '预算', '周一'],
  ['zh-TW', '會議', '董事'],
])('%s: "%s" finds "%s" first', async (_language, typed, first) => {
  // A row with spoken words becomes a meeting and its second text is dropped, which is empty in
  // those rows.
  for (const [title, text, spoken] of HOME) spoken ? addMeeting(title, spoken) : add(title, text);
  expect((await search(typed))[0]).toBe(first);
});

test('titles come first, then the words as they are, then what begins with them, then their parts', async () => {
  add('Notes', 'A meeting');
  add('Notes 2', 'Many meetings');
  add('Notes 3', 'The premeeting');
  add('Meetings');
  add('Meeting');
  add('Meeting with Ana');
  // Written last, yet it must come second: its 16 letters are more than the 7 of the query, and a
  // title that fits goes before the order by time.
  expect(await search('MEETING')).toEqual([
    'Meeting',
    'Meeting with Ana',
    'Meetings',
    'Notes',
    'Notes 2',
    'Notes 3',
  ]);
  expect(await search('meeting', 1)).toEqual(['Meeting']);
  expect(await search('🎉 __')).toEqual([]);
});

test('where nothing holds all of a question, the notes come that hold the most telling of it', async () => {
  // Each diary holds five words of the first question: what, did, say, about, the. "Prices" holds
  // only "the" and "price", but "price" is the rare one and must decide.
  for (let note = 0; note < 20; note++) add(`Diary ${note}`, 'what did we say about the day');
  add('Prices', 'Ask for the price.');
  add('Herr Müller');
  expect(await search('What did Jonas say about the price of it?')).toEqual(['Prices']);
  expect(await search('Angebote Mueller')).toEqual(['Herr Müller']);
  expect(await search('zebra')).toEqual([]);
});

test('a question finds one sentence of a long talk, also beside a short note', async () => {
  const filler = "We spoke of this and that, and nobody knew what it was about, or for what it's good. ";
  addMeeting('Planning', ...Array(500).fill(filler), 'The lawyer wants the signature in February.');
  addMeeting('Monday', ...Array(500).fill(filler));
  add('Lawyer', 'Ines Maro, phone 4711');
  // "date" stands in no note, so none holds all of the first question. The long meeting holds two
  // of its words and must beat the short note that has "lawyer" in its title.
  for (const question of ['lawyer signature date', 'What did we say about the signature for the lawyer?'])
    expect((await search(question))[0]).toBe('Planning');
});

test('a question is answered from a folder also where many other notes hold more of it', async () => {
  const folderId = bed.database.containers.createFolder('House').folder?.id as number;
  // All of these hold more of the question than "Tiles". Were the folder applied after the best
  // five are picked, nothing would be left.
  for (let note = 0; note < 1001; note++) add(`Diary ${note}`, 'the price of the roof');
  add('Tiles', 'the roof', folderId);
  expect(await search('What is the price of the roof now?', 5, null, folderId)).toEqual(['Tiles']);
});

test('a hit shows the passage that holds the words, and says where it stands', async () => {
  const filler = 'Nothing of interest was said here, and it took a while. ';
  const id = addMeeting('Call', ...Array(50).fill(filler), 'The boards', 'cost forty each, said Ana', filler);
  bed.database.notes.updateNote(id, { content: `${filler.repeat(20)}The boards are wanted.` });
  bed.database
    .sql("INSERT INTO speaker_mappings (note_id, speaker_id, display_name) VALUES (?, 'speaker_0', 'Mei')")
    .run(id);
  // In the transcript "boards" and "forty" are worth 6 + 5 = 11, in the content "boards" alone 6,
  // so the transcript wins. A list passes no speaker names, hence the bare line break between the
  // two segments.
  const [spoken] = await bed.database.noteSearch.searchNoteList('boards forty');
  expect(spoken?.found).toEqual({
    of: 'transcript',
    text: expect.stringMatching(/^… .*The boards\ncost forty each, said Ana/s),
    match: 0,
  });
  expect((await bed.database.noteSearch.searchNotes('boards forty'))[0]?.passage).toContain(
    'Mei: cost forty each',
  );
  bed.database.sql('DELETE FROM speaker_mappings').run();
  expect((await bed.database.noteSearch.searchNotes('boards forty'))[0]?.passage).toContain(
    'Speaker 1: cost forty each',
  );
  expect((await bed.database.noteSearch.searchNoteList('boards wanted'))[0]?.found).toMatchObject({
    of: 'content',
  });
  expect((await bed.database.noteSearch.searchNoteList('call'))[0]?.found).toBeUndefined();
  // The text has a word of it, too
  bed.database.notes.updateNote(id, { title: 'Call, about the boards' });
  // The title holds all three words, so a passage must be worth the full 17 letters of the query.
  // "boards" brings 6, and no passage is shown.
  expect((await bed.database.noteSearch.searchNoteList('call about boards'))[0]?.found).toBeUndefined();
});

test('a meeting that is found by who took part shows what he said', async () => {
  const id = add('Call');
  const lines = [
    { text: 'Shall we begin?', speakerName: 'Jonas' },
    { text: 'The boards have come.', speakerName: 'Ana Grünwald' },
  ];
  bed.database.notes.updateNote(id, { transcript: JSON.stringify(lines), content: 'Notes of the day' });
  // The name stands in no text, so there is no passage, and the preview falls back to the first
  // words of the speaker who matches.
  expect(await bed.database.noteSearch.searchNoteList('grunwald')).toMatchObject([
    { id, preview: 'Ana Grünwald: The boards have come.' },
  ]);
  const participants = JSON.stringify([
    { email: 'me@x.org', displayName: 'Lena Vogt', self: true },
    { email: 'omar@x.org', displayName: 'Omar Haddad' },
  ]);
  bed.database.notes.updateNote(id, { participants });
  expect(await bed.database.noteSearch.searchNoteList('haddad')).toMatchObject([
    { id, preview: 'Omar Haddad' },
  ]);
  // The participant marked as `self` is not found by name.
  expect(await search('vogt')).toEqual([]);
});

// In the first row a letter stands before 预算. Taken for a part of a word it would count half, 1
// instead of the 2 that a title's words demand. In the last row `&#x5468;` must be read as 周
// before the text is searched.
test.each([
  ['预算会议', '我们讨论了预算问题。', '预算'],
  ['Große Straße', 'Die große Straße ist gesperrt.', 'große Straße'],
  ['周五开会', '**决定：**&#x5468;五开会。', '周五'],
])('a word of the title is found in the text, too: %s', async (title, text, query) => {
  add(title, text);
  expect((await bed.database.noteSearch.searchNoteList(query))[0]?.found).toMatchObject({
    of: 'content',
    match: 0,
  });
});

test('a pasted text that repeats itself is answered at once', async () => {
  for (let note = 0; note < 50; note++) add('meeting', 'plan and meeting '.repeat(100));
  const before = process.cpuUsage();
  expect(await search('plan meeting '.repeat(1000), 5)).toHaveLength(5);
  // `cpuUsage` counts microseconds, so the limit is one second of the process's own computing;
  // time spent waiting does not count.
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(1000);
});

test('only live notes of the asked place are found', async () => {
  const folder = bed.database.containers.createFolder('Work').folder;
  add('plan at work', '', folder?.id);
  add('plan at home');
  bed.database.deletedNotes.deleteNotes([add('plan no more')]);
  const { id, space_id } = folder ?? { id: 0, space_id: 0 };
  // Sorted, as only the membership matters here.
  expect((await search('plan')).sort()).toEqual(['plan at home', 'plan at work']);
  expect(await search('plan', 50, space_id, id)).toEqual(['plan at work']);
  expect(await search('plan', 50, space_id + 1)).toEqual([]);
  expect((await search('plan', 50, space_id)).length).toBe(2);
});

test('a dictation is found however old it is, the newest first', () => {
  const { history, dictationSearch } = bed.database;
  const speak = (text: string) => history.saveTranscription(text).id;
  const first = speak('Die Steuererklärung ist fertig');
  // More than the default limit of 20, which counts hits and not the rows looked through, so the
  // oldest dictation still comes.
  for (let more = 0; more < 100; more++) speak(`Text ${more}`);
  const second = speak('Eine Erklärung');
  history.deleteTranscription(speak('Noch eine Erklärung'));
  expect(dictationSearch.searchTranscriptions('erklarung').map(({ id }) => id)).toEqual([second, first]);
  speak(`${'Erst kam dies und das. '.repeat(20)}Der Schlüssel hängt im Schrank.`);
  expect(dictationSearch.searchTranscriptions('schluessel')[0]?.passage).toMatch(/^… .*Schlüssel hängt/);
});
