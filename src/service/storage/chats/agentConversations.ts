/*
 * Keeps the assistant's chats and their messages in the tables agent_conversations and
 * agent_messages. Previews for paging and search come from previewsWhere, shorter rows for a note,
 * space or folder from #attached. A search first collects ids in #holding, then loads their rows
 * in #previews. Updates of a chat go through #change, which passes over deleted ones and reports
 * whether a row was met, so addAgentMessage can use it as its check that the chat still exists.
 */
import { randomUUID } from 'node:crypto';
import type {
  AttachedConversation,
  Conversation,
  ConversationMessage,
  ConversationPreview,
  ConversationRole,
  NewConversation,
} from '../../../shared/bridge/conversations.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { tellingWords } from '../../../shared/search/findText.ts';
import { letterPattern } from '../../../shared/search/letters.ts';
import type { Containers } from '../notes/containers.ts';
import { NOTE_PREVIEW_SQL } from '../notes/noteList.ts';
import type { Store } from '../store.ts';

export type WholeConversation = Conversation & { messages: ConversationMessage[] };

/** SQL for the assistant's own list: every chat outside folders and spaces, those of notes included. */
const OWN = 'c.deleted_at IS NULL AND c.space_id IS NULL AND c.folder_id IS NULL';

/** The chats of a note are out of sight while it lies in Recently deleted. */
const SHOWN = `
  ${OWN} AND NOT EXISTS (SELECT 1 FROM notes n WHERE n.id = c.note_id AND n.deleted_at IS NOT NULL)`;

/**
 * Chats may share a second in updated_at; the id settles their order, so that pages cut by LIMIT
 * and OFFSET do not overlap while nothing changes.
 */
const NEWEST_FIRST = 'c.updated_at DESC, c.id DESC';
const MESSAGE_COUNT =
  '(SELECT COUNT(*) FROM agent_messages m WHERE m.conversation_id = c.id) AS message_count';

/** Times have whole seconds, so a question and its answer often share one; their ids tell which came first. */
const LAST_MESSAGE_ID = `
  (SELECT m.id FROM agent_messages m WHERE m.conversation_id = c.id ORDER BY m.created_at DESC, m.id DESC LIMIT 1)`;

const previewsWhere = (condition: string): string => `
  SELECT c.id, c.title, c.created_at, c.updated_at, c.archived_at, ${MESSAGE_COUNT},
    last.content AS last_message, last.role AS last_message_role,
    (SELECT title FROM notes WHERE id = c.note_id) AS note_title,
    (SELECT ${NOTE_PREVIEW_SQL} FROM notes WHERE id = c.note_id) AS note_preview
  FROM agent_conversations c LEFT JOIN agent_messages last ON last.id = ${LAST_MESSAGE_ID}
  WHERE ${SHOWN} AND ${condition} ORDER BY ${NEWEST_FIRST} LIMIT @limit OFFSET @offset`;

/** What can be found, all words of a chat in one text. */
const TEXTS = `
  SELECT c.id, c.title || char(10) || IFNULL(
    (SELECT group_concat(m.content, char(10)) FROM agent_messages m WHERE m.conversation_id = c.id), '') AS text
  FROM agent_conversations c WHERE ${SHOWN} AND c.archived_at IS NULL ORDER BY ${NEWEST_FIRST}`;

/** Chats with the assistant, and their messages. */
export class AgentConversations {
  readonly #store: Store;
  readonly #containers: Containers;

  constructor(store: Store, containers: Containers) {
    this.#store = store;
    this.#containers = containers;
  }

  /** Null when the note, folder or space it would belong to is gone, or one does not lie in the other. */
  createAgentConversation(
    title = 'Untitled',
    noteId: number | null = null,
    spaceId: number | null = null,
    folderId: number | null = null,
  ): NewConversation | null {
    // The place is checked before the note, and the row is written only when both hold. Ids left
    // null are stored as null: a chat made with nothing but the id of a note in a folder counts
    // among the assistant's own chats.
    return this.#store.operation('Error creating agent conversation', () => {
      if (!this.#isPlace(spaceId, folderId)) return null;
      if (noteId !== null && !this.#noteLiesIn(noteId, spaceId, folderId)) return null;
      const insert = this.#store.sql<NewConversation>(`
        INSERT INTO agent_conversations (title, note_id, space_id, folder_id, client_conversation_id)
        VALUES (?, ?, ?, ?, ?) RETURNING *`);
      return insert.get(title, noteId, spaceId, folderId, randomUUID()) ?? null;
    });
  }

  /**
   * A note in Recently deleted still gets its chats here, archived ones too; a note without a row
   * gets none.
   */
  getConversationsForNote(noteId: number, limit = 20): AttachedConversation[] {
    return this.#store.operation('Error getting conversations for note', () =>
      this.#attached('c.note_id = @noteId AND EXISTS (SELECT 1 FROM notes WHERE id = @noteId)', {
        noteId,
        limit,
      }),
    );
  }

  /** Without a folder: the chats of the space itself, and none of its folders. */
  getConversationsForContainer(
    spaceId: number,
    folderId: number | null = null,
    limit = 20,
  ): AttachedConversation[] {
    // A space or folder that is gone gives an empty list, even if chats still point to it.
    return this.#store.operation('Error getting conversations for container', () => {
      if (folderId === null) {
        if (!this.#containers.getSpace(spaceId)) return [];
        return this.#attached('c.space_id = @spaceId AND c.folder_id IS NULL', { spaceId, limit });
      }
      if (!this.#containers.getLiveFolder(folderId)) return [];
      return this.#attached('c.folder_id = @folderId', { folderId, limit });
    });
  }

  /**
   * Filters by OWN and not by SHOWN, so archived chats and those of notes in Recently deleted are
   * in this list.
   */
  getAgentConversations(limit = 50): Conversation[] {
    return this.#store.operation('Error getting agent conversations', () =>
      this.#store
        .sql<Conversation>(
          `SELECT c.* FROM agent_conversations c WHERE ${OWN} ORDER BY ${NEWEST_FIRST} LIMIT ?`,
        )
        .all(limit),
    );
  }

  getAgentConversation(id: number): WholeConversation | null {
    return this.#store.operation('Error getting agent conversation', () => {
      const conversation = this.#store
        .sql<Conversation>('SELECT * FROM agent_conversations WHERE id = ? AND deleted_at IS NULL')
        .get(id);
      return conversation ? { ...conversation, messages: this.#messages(id) } : null;
    });
  }

  deleteAgentConversation(id: number): IpcResult {
    return this.#store.operation('Error deleting agent conversation', () => {
      // Looked up before the deletion, as the answer tells whether there was a row to delete.
      const found = this.#store.sql('SELECT 1 FROM agent_conversations WHERE id = ?').get(id);
      this.#containers.deleteConversationsWhere('id = ?', id);
      return { success: found !== undefined };
    });
  }

  updateAgentConversationTitle(id: number, title: string): IpcResult {
    return this.#store.operation('Error updating agent conversation title', () =>
      this.#change('title = ?, updated_at = CURRENT_TIMESTAMP', title, id),
    );
  }

  /** No other database gives it to another chat. */
  identityOf(id: number): string | null {
    // pluck makes get return the bare column and not a row object; a missing row gives undefined,
    // which becomes null.
    const identity = 'SELECT client_conversation_id FROM agent_conversations WHERE id = ?';
    return this.#store.sql<string>(identity).pluck().get(id) ?? null;
  }

  findByIdentity(identity: string): number | null {
    const id = 'SELECT id FROM agent_conversations WHERE client_conversation_id = ?';
    return this.#store.sql<number>(id).pluck().get(identity) ?? null;
  }

  /** Null when the chat is gone. */
  addAgentMessage(
    conversationId: number,
    role: ConversationRole,
    content: string,
    metadata?: Record<string, unknown> | null,
  ): ConversationMessage | null {
    return this.#store.operation('Error adding agent message', () => {
      // Moves the chat up in the lists and checks it in one step. It has to come before the
      // insert, so that no message is written for a chat that is gone or marked as deleted.
      if (!this.#change('updated_at = CURRENT_TIMESTAMP', conversationId).success) return null;
      const insert = this.#store.sql<ConversationMessage>(`
        INSERT INTO agent_messages (conversation_id, role, content, metadata) VALUES (?, ?, ?, ?) RETURNING *`);
      return insert.get(conversationId, role, content, metadata ? JSON.stringify(metadata) : null) ?? null;
    });
  }

  getAgentMessages(conversationId: number): ConversationMessage[] {
    return this.#store.operation('Error getting agent messages', () => this.#messages(conversationId));
  }

  /** Either the archived chats or the others. */
  getAgentConversationsWithPreview(limit = 50, offset = 0, includeArchived = false): ConversationPreview[] {
    const half = includeArchived ? 'c.archived_at IS NOT NULL' : 'c.archived_at IS NULL';
    return this.#store.operation('Error getting agent conversations with preview', () =>
      this.#store.sql<ConversationPreview>(previewsWhere(half)).all({ limit, offset }),
    );
  }

  /** By words in the title or in any message. Chats that hold the query as it was typed come first. */
  searchAgentConversations(query: string, limit = 20): ConversationPreview[] {
    return this.#store.operation('Error searching agent conversations', () => {
      return this.#previews(this.#holding(query, limit));
    });
  }

  /** Those of them that a search may show, in the same order. */
  getFoundConversations(ids: readonly number[]): ConversationPreview[] {
    return this.#store.operation('Error getting found conversations', () => this.#previews(ids));
  }

  /**
   * updated_at stays as it was, so a chat that is taken out of the archive returns to its old
   * place in the order.
   */
  archiveAgentConversation(id: number): IpcResult {
    return this.#store.operation('Error archiving agent conversation', () =>
      this.#change('archived_at = CURRENT_TIMESTAMP', id),
    );
  }

  unarchiveAgentConversation(id: number): IpcResult {
    return this.#store.operation('Error unarchiving agent conversation', () =>
      this.#change('archived_at = NULL', id),
    );
  }

  /**
   * Goes through the chats from new to old and sorts them into two lists. Take the limit 2 and the
   * query "red car", with both words telling: "car, red" goes to scattered, then "red car" and "a
   * red car" fill whole and end the loop. The answer is those two; the scattered one falls off in
   * the slice.
   */
  #holding(query: string, limit: number): number[] {
    const seeker = (text: string) => new RegExp(letterPattern(text), 'iu');
    const typed = seeker(query.trim());
    const words = tellingWords(query).map(seeker);
    const [whole, scattered]: [number[], number[]] = [[], []];
    for (const { id, text } of this.#store.sql<{ id: number; text: string }>(TEXTS).iterate()) {
      // every is true for an empty list, so a query without telling words goes on to the next test
      // and can match only as it was typed.
      if (!words.every((word) => word.test(text))) continue;
      if (typed.test(text)) whole.push(id);
      else if (words.length > 0) scattered.push(id);
      // Only whole may end the loop: a full scattered could still be outranked by an older chat
      // that holds the query as typed.
      if (whole.length === limit) break;
    }
    return [...whole, ...scattered].slice(0, limit);
  }

  /**
   * The ids travel as one JSON value, so the SQL text is the same for any number of them. SQL
   * answers newest first, and the sort brings back the caller's order: for [7, 3, 9] with 9
   * archived and 3 newer than 7, the rows 3, 7 become 7, 3.
   */
  #previews(ids: readonly number[]): ConversationPreview[] {
    return this.#store
      .sql<ConversationPreview>(
        previewsWhere('c.archived_at IS NULL AND c.id IN (SELECT value FROM json_each(@ids))'),
      )
      .all({ ids: JSON.stringify(ids), limit: ids.length, offset: 0 })
      .sort((one, other) => ids.indexOf(one.id) - ids.indexOf(other.id));
  }

  /**
   * The id has to be the last of the values, after those of the assignments. SQLite counts the
   * rows that the condition met, so setting the title that a chat already has is a success too.
   */
  #change(assignments: string, ...values: unknown[]): IpcResult {
    const { changes } = this.#store
      .sql(`UPDATE agent_conversations SET ${assignments} WHERE id = ? AND deleted_at IS NULL`)
      .run(...values);
    return { success: changes > 0 };
  }

  /**
   * The order of LAST_MESSAGE_ID turned round, so the last one here is the last_message of a
   * preview.
   */
  #messages(conversationId: number): ConversationMessage[] {
    return this.#store
      .sql<ConversationMessage>(
        'SELECT * FROM agent_messages WHERE conversation_id = ? ORDER BY created_at, id',
      )
      .all(conversationId);
  }

  #attached(condition: string, values: object): AttachedConversation[] {
    return this.#store
      .sql<AttachedConversation>(`
        SELECT c.id, c.title, c.created_at, c.updated_at, ${MESSAGE_COUNT} FROM agent_conversations c
        WHERE c.deleted_at IS NULL AND ${condition} ORDER BY ${NEWEST_FIRST} LIMIT @limit`)
      .all(values);
  }

  /**
   * No place at all passes. With folder 3 in space 1, (1, 3) and (null, 3) pass too, and (2, 3)
   * fails.
   */
  #isPlace(spaceId: number | null, folderId: number | null): boolean {
    if (spaceId !== null && !this.#containers.getSpace(spaceId)) return false;
    if (folderId === null) return true;
    const folder = this.#containers.getLiveFolder(folderId);
    if (!folder || !this.#containers.getSpace(folder.space_id)) return false;
    return spaceId === null || folder.space_id === spaceId;
  }

  #noteLiesIn(noteId: number, spaceId: number | null, folderId: number | null): boolean {
    const note = this.#store
      .sql<Pick<NoteItem, 'folder_id' | 'space_id'>>(
        'SELECT folder_id, space_id FROM notes WHERE id = ? AND deleted_at IS NULL',
      )
      .get(noteId);
    if (!note) return false;
    const { folder_id, space_id } = note;
    // A folder that is gone gives undefined here, which differs even from a null space_id, so the
    // note fails the check.
    if (folder_id !== null && this.#containers.getLiveFolder(folder_id)?.space_id !== space_id) return false;
    // An id that was not asked for is replaced by the note's own and so matches. For a note in
    // space 1 and folder 3, (null, null) and (1, null) pass and (2, null) fails.
    return (spaceId ?? space_id) === space_id && (folderId ?? folder_id) === folder_id;
  }
}
