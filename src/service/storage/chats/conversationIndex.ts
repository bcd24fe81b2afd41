import type { ConversationMessage } from '../../../shared/bridge/conversations.ts';

/** Finds chats by meaning. What fails is logged there; nothing is thrown. */
export interface ConversationIndex {
  /** False while its server or its model is missing. Nobody uses the index then. */
  isReady(): boolean;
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
