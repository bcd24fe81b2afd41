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

test('the index learns of every third message, and forgets a deleted chat', async () => {
  const id = chat('a');
  for (let count = 0; count < 7; count++) {
    call('addAgentMessage', id, 'user', 'b');
    await nextTurn();
  }
  call('deleteAgentConversation', id);
  await nextTurn();
  expect(told).toEqual([
    [id, 'a', 3],
    [id, 'a', 6],
    ['deleted', id],
  ]);
  index.isReady = () => false;
  expect(call('deleteAgentConversation', chat('b'))).toEqual({ success: true });
  expect(told).toHaveLength(3);
});

test('a search by meaning answers the best first, and by words where it finds nothing', async () => {
  const [first, second] = [chat('first'), chat('second')];
  call('addAgentMessage', first, 'user', 'question');
  call('addAgentMessage', first, 'assistant', 'answer');
  const search = (query: string) => call('semanticSearchConversations', query);
  index.searchConversations = async () =>
    [second, 99, first].map((conversationId) => ({ conversationId, score: 1 }));
  expect(await search('x')).toMatchObject([
    { id: second, message_count: 0 },
    { id: first, message_count: 2, last_message: 'answer' },
  ]);

  const byWords = call('searchAgentConversations', 'question');
  expect(byWords).toMatchObject([{ id: first }]);
  for (const broken of [
    async () => [{ conversationId: 99, score: 1 }],
    async () => {
      throw new Error('no server');
    },
  ]) {
    index.searchConversations = broken;
    expect(await search('question')).toEqual(byWords);
  }
});
