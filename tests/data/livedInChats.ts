/*
 * Stores sample conversations with the assistant, each as one question and one answer. addChats
 * looks up notes already in the database, both to attach a chat to its note and to fill in the
 * result of a search, so the notes have to be there first. The age is written last, by SQL.
 */
import type { DatabaseManager } from '../../src/service/storage/databaseManager.ts';

interface LivedChat {
  question: string;
  answer: string;
  /**
   * May be a fraction: 0.2 becomes the SQLite modifier '-0.2 hours', which is 12 minutes ago.
   */
  hoursAgo: number;
  /** What the assistant searched for. */
  query?: string;
  /** The title of the note that it belongs to. */
  about?: string;
  isArchived?: boolean;
}

const CHATS: LivedChat[] = [
  {
    question: 'What is still open before the workshop moves?',
    query: 'workshop',
    hoursAgo: 0.2,
    answer: `Three things are **still open**:

1. Book the trailer for the long bench
2. Have the \`400 V\` line checked
3. Tell the insurer the new address

| Supplier | Timber | Delivery |
|---|---|---|
| Northlight | Oak | Thursday |
| Berg & Son | Ash | in March |

> The band saw goes last.`,
  },
  {
    question: 'Draft a friendly reminder for an invoice that is three weeks late',
    answer: 'Dear Ms Lindqvist, I hope the kitchen serves you well.',
    hoursAgo: 5,
  },
  {
    question: 'What did we decide?',
    answer: 'The oak is ordered **this week**, and the opening stays in May.',
    hoursAgo: 26,
    about: 'Weekly planning',
  },
  { question: 'لخص ملاحظات الرحلة', answer: 'تبدأ الرحلة يوم الخميس.', hoursAgo: 80 },
  { question: 'How long do lentils cook?', answer: 'About twenty minutes.', hoursAgo: 400 },
  { question: 'Names for the shop', answer: 'Grain & Edge.', hoursAgo: 900, isArchived: true },
];

export function addChats({ database }: { database: DatabaseManager }): void {
  const { conversations, db } = database;
  // Matches title and content joined together, at most three rows, and ignores case for ASCII
  // letters. Without an open database it gives an empty list.
  const notesLike = (words: string) =>
    db
      ?.prepare<[string], { id: number; title: string }>(
        'SELECT id, title FROM notes WHERE title || content LIKE ? LIMIT 3',
      )
      .all(`%${words}%`) ?? [];
  for (const { question, answer, hoursAgo, query, about, isArchived } of CHATS) {
    const noteId = about ? notesLike(about)[0]?.id : null;
    const id = conversations.createAgentConversation(about ? `Note: ${about}` : question, noteId)?.id ?? 0;
    const found = query ? notesLike(query) : [];
    const result = `Found ${found.length} ${found.length === 1 ? 'note' : 'notes'} for "${query}"`;
    // Built for each chat, but passed on below only where there is a query.
    const toolCalls = [{ id: 'search', name: 'search_notes', status: 'completed', result, metadata: found }];
    conversations.addAgentMessage(id, 'user', question);
    conversations.addAgentMessage(id, 'assistant', answer, query ? { toolCalls } : null);
    if (isArchived) conversations.archiveAgentConversation(id);
    // Comes after the messages and the archiving, so that no time written by them is the one that
    // stays.
    db?.prepare("UPDATE agent_conversations SET updated_at = datetime('now', ?) WHERE id = ?").run(
      `-${hoursAgo} hours`,
      id,
    );
  }
}
