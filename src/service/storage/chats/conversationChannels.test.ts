/*
 * Drives the conversation channels through a fake hub, with the test bed's database and an index
 * that writes down what it is told. The channels are registered anew before each test.
 * ConversationSearch holds the index object itself, so a test changes the index by replacing its
 * methods, not the variable.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { registerConversationChannels } from './conversationChannels.ts';
import type { ConversationIndex } from './conversationIndex.ts';
import { ConversationSearch } from './conversationSearch.ts';
import { UnstoredMessages } from './unstoredMessages.ts';

const bed = storageTestBed();
let call: ReturnType<typeof fakeHub>['call'];
let index: ConversationIndex;
/** What the index was told. */
let told: unknown[][];

beforeEach(() => {
  told = [];
  index = {
    isReady: () => true,
    upsertConversationChunks: async (id, title, messages) => void told.push([id, title, messages.length]),
    deleteConversationChunks: async (id) => void told.push(['deleted', id]),
    searchConversations: async () => [],
  };
  const { hub, ...fake } = fakeHub();
  call = fake.call;
  const { conversations } = bed.database;
  registerConversationChannels(
    hub,
    conversations,
    new ConversationSearch({ conversations, index, logger: bed.logger }),
    new UnstoredMessages({ ...bed, conversations }),
  );
});

const chat = (title: string) => (call('createAgentConversation', title) as { id: number }).id;

test('the index learns of the first answer and of every third message, and forgets a deleted chat', async () => {
  const id = chat('a');
  for (let count = 0; count < 7; count++) {
    call('addAgentMessage', id, 'user', 'b');
    // Gives the queued index update its turn before the next message, as it reads the chat only
    // when it runs and would otherwise hand over later messages too.
    await nextTurn();
  }
  call('deleteAgentConversation', id);
  await nextTurn();
  // Of the counts 1 to 7, 2 is the first update, and 3 and 6 are multiples of three; 1, 4, 5 and 7
  // tell the index nothing.
  expect(told).toEqual([
    [id, 'a', 2],
    [id, 'a', 3],
    [id, 'a', 6],
    ['deleted', id],
  ]);
  // An index that is not ready hears nothing, yet the chat is deleted.
  index.isReady = () => false;
  expect(call('deleteAgentConversation', chat('b'))).toEqual({ success: true });
  expect(told).toHaveLength(4);
});

test('a search answers the chats that hold the words, then those that mean the same', async () => {
  const [first, second, third] = [chat('first'), chat('second'), chat('third')];
  call('addAgentMessage', first, 'user', 'question');
  call('addAgentMessage', first, 'assistant', 'answer');
  const search = (query: string, limit?: number) => call('semanticSearchConversations', query, limit);
  const byWords = call('searchAgentConversations', 'question');
  expect(byWords).toMatchObject([{ id: first, message_count: 2, last_message: 'answer' }]);
  // 99 is no chat and drops out, and first, already found by its words, is not named twice.
  index.searchConversations = async () =>
    [second, 99, first, third].map((conversationId) => ({ conversationId, score: 1 }));
  expect(await search('question')).toMatchObject([{ id: first }, { id: second }, { id: third }]);
  expect(await search('question', 2)).toMatchObject([{ id: first }, { id: second }]);
  // No title or message holds an x, so the order is the index's alone.
  expect(await search('x')).toMatchObject([{ id: second, message_count: 0 }, { id: first }, { id: third }]);

  const { id: noteId } = bed.database.notes.saveNote('', '').note;
  const { id: ofNote } = call('createAgentConversation', 'fourth', noteId) as { id: number };
  index.searchConversations = async () =>
    [third, ofNote, second].map((conversationId) => ({ conversationId, score: 1 }));
  expect(await search('x')).toMatchObject([{ id: third }, { id: ofNote }, { id: second }]);
  // With third archived and the note deleted, only second of the three hits may still be shown.
  call('archiveAgentConversation', third);
  bed.database.deletedNotes.deleteNotes([noteId]);
  expect(await search('x')).toMatchObject([{ id: second }]);

  index.searchConversations = async () => {
    throw new Error('no server');
  };
  expect(await search('question')).toEqual(byWords);
});
