import { beforeEach, expect, test } from 'vitest';
import { storageTestBed } from '../testing/storageTestBed.ts';
import type { AgentConversations } from './agentConversations.ts';

const bed = storageTestBed();
let chats: AgentConversations;
beforeEach(() => {
  chats = bed.database.conversations;
});

const exec = (sql: string) => bed.database.db?.exec(sql);
const idOf = (row: { id: number } | null | undefined): number => row?.id ?? 0;
const chat = (title: string, ...place: Array<number | null>) =>
  idOf(chats.createAgentConversation(title, ...place));
const titles = (rows: ReadonlyArray<{ title: string }>) => rows.map(({ title }) => title);
/** Makes the next change of any chat the newest. */
const letTimePass = () => exec("UPDATE agent_conversations SET updated_at = datetime(updated_at, '-1 hour')");

test('a chat belongs only to what is there, and to things that lie in each other', () => {
  const { containers, notes, deletedNotes } = bed.database;
  const [work, other, deleted] = ['Work', 'Other', 'Deleted'].map((name) =>
    idOf(containers.createFolder(name).folder),
  ) as [number, number, number];
  const space = containers.getPrivateSpaceId();
  const noteIn = (folderId: number) => notes.saveNote('a', '', 'personal', null, null, folderId).note.id;
  const [note, trashed] = [noteIn(work), noteIn(work)];
  deletedNotes.deleteNotes([trashed]);
  noteIn(deleted);
  containers.deleteFolder(deleted);
  exec("INSERT INTO spaces (id, kind, name) VALUES (9, 'team', 'Team')");

  const made = (places: Array<Array<number | null>>) => places.map((place) => chat('a', ...place) > 0);
  expect(
    made([[], [note], [note, space, work], [null, space], [null, space, work], [null, null, work]]),
  ).toEqual(Array(6).fill(true));
  expect(
    made([
      [99],
      [trashed],
      [note, null, other],
      [null, 9],
      [null, 99],
      [null, null, deleted],
      [null, 9, work],
    ]),
  ).toEqual(Array(7).fill(false));
});

test('each place lists its own chats', () => {
  const { containers, notes } = bed.database;
  const space = containers.getPrivateSpaceId() as number;
  const work = idOf(containers.createFolder('Work').folder);
  const note = notes.saveNote('a', '').note.id;
  const first = chat('of the assistant');
  chat('of the note', note);
  chat('of the space', null, space);
  chats.addAgentMessage(chat('of the folder', null, space, work), 'user', 'a');
  letTimePass();
  chats.updateAgentConversationTitle(first, 'renamed');

  expect(titles(chats.getAgentConversations())).toEqual(['renamed', 'of the note']);
  expect(titles(chats.getAgentConversations(1))).toEqual(['renamed']);
  expect(titles(chats.getConversationsForNote(note))).toEqual(['of the note']);
  expect(titles(chats.getConversationsForContainer(space))).toEqual(['of the space']);
  expect(chats.getConversationsForContainer(space, work)).toMatchObject([
    { title: 'of the folder', message_count: 1 },
  ]);
  notes.saveNote('b', '', 'personal', null, null, work);
  containers.deleteFolder(work);
  expect(chats.getConversationsForContainer(space, work)).toEqual([]);
  expect(chats.getConversationsForContainer(99)).toEqual([]);
});

test('messages keep their order within a second, and bring their chat to the top', () => {
  const [first, second] = [chat('first'), chat('second')];
  letTimePass();
  const metadata = { toolCalls: [{ name: 'search' }] };
  expect(chats.addAgentMessage(first, 'user', 'a')).toMatchObject({ role: 'user', metadata: null });
  expect(chats.addAgentMessage(first, 'assistant', 'b', metadata)?.metadata).toBe(JSON.stringify(metadata));
  expect(chats.getAgentConversation(first)?.messages.map(({ content }) => content)).toEqual(['a', 'b']);
  expect(chats.getAgentConversationsWithPreview()).toMatchObject([
    { id: first, message_count: 2, last_message: 'b', last_message_role: 'assistant' },
    { id: second, message_count: 0, last_message: null, last_message_role: null },
  ]);
  expect(titles(chats.getAgentConversationsWithPreview(1, 1))).toEqual(['second']);

  expect(() => chats.addAgentMessage(second, 'tool' as 'user', 'c')).toThrow('CHECK');
  expect(titles(chats.getAgentConversations())).toEqual(['first', 'second']);
  expect(chats.deleteAgentConversation(first)).toEqual({ success: true });
  expect(chats.getAgentMessages(first)).toEqual([]);
  expect([
    chats.addAgentMessage(first, 'user', 'a'),
    chats.getAgentConversation(first),
    chats.deleteAgentConversation(first),
    chats.updateAgentConversationTitle(first, 'a'),
    chats.archiveAgentConversation(first),
  ]).toEqual([null, null, { success: false }, { success: false }, { success: false }]);
});

test('an archived chat shows among its like, and the chat of a deleted note nowhere', () => {
  const { notes, deletedNotes } = bed.database;
  const note = notes.saveNote('a', 'Oak').note.id;
  const archived = chat('archived');
  letTimePass();
  chat('of a note', note);
  chat('other');
  chats.archiveAgentConversation(archived);
  const shown = () =>
    [false, true].map((half) => titles(chats.getAgentConversationsWithPreview(50, 0, half)));
  expect(shown()).toEqual([['other', 'of a note'], ['archived']]);
  notes.updateNote(note, { title: 'b' });
  expect(chats.getAgentConversationsWithPreview()).toMatchObject([
    { note_title: null },
    { note_title: 'b', note_preview: 'Oak' },
  ]);
  deletedNotes.deleteNotes([note]);
  expect(shown()).toEqual([['other'], ['archived']]);
  expect(titles(chats.searchAgentConversations('o'))).toEqual(['other']);
  deletedNotes.restoreNote(note);
  chats.unarchiveAgentConversation(archived);
  expect(shown()).toEqual([['other', 'of a note', 'archived'], []]);
});

test('a search finds titles and messages, each chat once', () => {
  const budget = chat('The Budget');
  for (const text of ['budget', 'more', 'BUDGET 2026']) chats.addAgentMessage(budget, 'user', text);
  chats.addAgentMessage(chat('other'), 'user', 'a budget');
  chat('third');
  const found = (query: string) => titles(chats.searchAgentConversations(query));
  expect(found('budget')).toEqual(['other', 'The Budget']);
  expect(found('get%')).toEqual(['other', 'The Budget']);
  expect(chats.searchAgentConversations('2026')).toMatchObject([{ id: budget, message_count: 3 }]);
  expect(chats.searchAgentConversations('budget', 1)).toHaveLength(1);
});

test('a search finds words however their letters are written, and those that stand apart last', () => {
  const cafe = chat('Café');
  chats.addAgentMessage(cafe, 'user', 'Wie hoch ist das Budget für die Straße?');
  chats.addAgentMessage(cafe, 'assistant', 'Бюджет — 40%, น้ำ');
  const found = (query: string) => titles(chats.searchAgentConversations(query));
  for (const query of ['бюджет', 'cafe', 'strasse', 'STRASSE budget', '40%', 'น้ำ'])
    expect(found(query), query).toEqual(['Café']);
  expect([found('budget boat'), found('41%')]).toEqual([[], []]);
  letTimePass();
  chat('A street, and its budget');
  expect(found('das budget')).toEqual(['Café', 'A street, and its budget']);
});
