/*
 * Follows a question and its answer that a full database refuses, through a start with another
 * database and then with their own. Each call of start stands for one start of the application;
 * all of them read the same file of unstored messages, as bed.userData does not change.
 */
import { expect, test } from 'vitest';
import { DatabaseManager } from '../databaseManager.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { UnstoredMessages } from './unstoredMessages.ts';

const bed = storageTestBed();
const start = () => {
  const messages = new UnstoredMessages({ ...bed, conversations: bed.database.conversations });
  messages.restore();
  return messages;
};
const textsOf = (id: number) => bed.database.conversations.getAgentMessages(id).map(({ content }) => content);
/**
 * SQLite does not go below the present size, so 1 means that the file may not grow.
 */
const fill = (pages: number) => bed.database.db?.pragma(`max_page_count = ${pages}`);

test('a chat that the database refused is there after the next start, and belongs to no other database', async () => {
  const id = bed.database.conversations.createAgentConversation('Chat')?.id ?? 0;
  const long = 'What did we say? '.repeat(1000);
  const messages = start();
  await messages.reserve();
  fill(1);
  for (const [role, text] of [
    ['user', long],
    ['assistant', `${long}!`],
  ] as const)
    expect(() => messages.add(id, role, text)).toThrow(/full/);
  fill(1e6);
  // The window has sent this one again, and was ended before the other
  messages.add(id, 'user', long);

  const own = bed.database;
  own.close();
  const userData = `${bed.userData}/elsewhere`;
  bed.database = new DatabaseManager({ ...bed, userData });
  const other = bed.database.conversations.createAgentConversation('Other')?.id ?? 0;
  start();
  // Both databases gave their first chat the same number, and still the other one got no message.
  expect([other, textsOf(other)]).toEqual([id, []]);
  bed.database.close();

  bed.database = new DatabaseManager(bed);
  start();
  expect(textsOf(id)).toEqual([long, `${long}!`]);
  start();
  expect(textsOf(id)).toHaveLength(2);
});
