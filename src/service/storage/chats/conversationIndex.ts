import type { ConversationMessage } from '../../../shared/bridge/conversations.ts';

/** Finds chats by meaning. What fails is logged there; nothing is thrown. */
export interface ConversationIndex {
  /** False until its server runs. Nobody uses the index before. */
  isReady(): boolean;
  ensureConversationChunksCollection(): Promise<void>;
  /** Takes the place of what the index knew of this chat. */
  upsertConversationChunks(
    conversationId: number,
    title: string,
    messages: readonly ConversationMessage[],
  ): Promise<void>;
  deleteConversationChunks(conversationId: number): Promise<void>;
  /** Best first. */
  searchConversations(
    query: string,
    limit?: number,
  ): Promise<Array<{ conversationId: number; score: number }>>;
}

const nothing = async () => undefined;
export const noConversationIndex: ConversationIndex = {
  isReady: () => false,
  ensureConversationChunksCollection: nothing,
  upsertConversationChunks: nothing,
  deleteConversationChunks: nothing,
  searchConversations: async () => [],
};
