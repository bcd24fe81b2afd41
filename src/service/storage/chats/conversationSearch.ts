/*
 * Joins the search by words in the database with the search by meaning in the index, and keeps
 * that index up to date. Updates go through one queue in the order in which messages and deletions
 * came in; find does not wait for them. While the index is not ready, updates are dropped and find
 * answers by words alone.
 */
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { ConversationMessage, ConversationPreview } from '../../../shared/bridge/conversations.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { AgentConversations } from './agentConversations.ts';
import type { ConversationIndex } from './conversationIndex.ts';

/** Each update embeds the whole chat anew. */
const MESSAGES_PER_UPDATE = 3;
/** Many chats are one question and its answer. */
const FIRST_UPDATE = 2;
const MOST_HITS = 20;

export interface ConversationSearchNeeds {
  conversations: AgentConversations;
  index: ConversationIndex;
  logger: Logger;
}

/** Finds chats by words, and after those by meaning. */
export class ConversationSearch {
  readonly #needs: ConversationSearchNeeds;
  /** Keeps a deleted chat from coming back into the index. */
  readonly #indexing = new SerialQueue();

  constructor(needs: ConversationSearchNeeds) {
    this.#needs = needs;
  }

  /**
   * Reads the chat when the task runs, not when the message came, so a chat deleted meanwhile is
   * left alone.
   */
  messageAdded({ id, conversation_id }: ConversationMessage): void {
    const { conversations, index } = this.#needs;
    this.#index(async () => {
      const conversation = conversations.getAgentConversation(conversation_id);
      // Counts only up to this message: if a third and a fourth are stored before the task for the
      // third runs, it still counts 3 and updates, though with all four texts.
      const count = conversation?.messages.filter((message) => message.id <= id).length ?? 0;
      if (!conversation || (count !== FIRST_UPDATE && count % MESSAGES_PER_UPDATE !== 0)) return;
      await index.upsertConversationChunks(conversation_id, conversation.title, conversation.messages);
    });
  }

  conversationDeleted(id: number): void {
    this.#index(() => this.#needs.index.deleteConversationChunks(id));
  }

  async find(query: string, limit = MOST_HITS): Promise<ConversationPreview[]> {
    const byWords = this.#needs.conversations.searchAgentConversations(query, limit);
    if (byWords.length >= limit) return byWords;
    const known = new Set(byWords.map(({ id }) => id));
    // Asks for the full limit, since some hits may be known already. With the limit 3, word hits
    // [1] and index hits [2, 1, 4], alike is [2, 4] and the answer 1, 2, 4.
    const alike = (await this.#alike(query, limit)).filter((id) => !known.has(id));
    return [...byWords, ...this.#needs.conversations.getFoundConversations(alike)].slice(0, limit);
  }

  async #alike(query: string, limit: number): Promise<number[]> {
    const { index, logger } = this.#needs;
    try {
      const hits = index.isReady() ? await index.searchConversations(query, limit) : [];
      return hits.map(({ conversationId }) => conversationId);
    } catch (error) {
      logger.debug('Semantic conversation search failed', { error: String(error) }, 'database');
      return [];
    }
  }

  /** The chat itself is stored already, so nobody waits for this or hears of its failure. */
  #index(task: () => Promise<void>): void {
    const { index, logger } = this.#needs;
    if (!index.isReady()) return;
    this.#indexing
      .run(task)
      .catch((error) => logger.debug('Conversation index failed', { error: String(error) }, 'database'));
  }
}
