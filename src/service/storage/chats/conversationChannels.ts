/*
 * Answers the windows' calls about chats. Lists, titles and the archive go straight to
 * AgentConversations, while adding or deleting also tells the search index and then the windows.
 * Each handler gets the window as its first argument and leaves it unused.
 */
import { conversationMembers } from '../../../shared/bridge/conversations.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { AgentConversations } from './agentConversations.ts';
import type { ConversationSearch } from './conversationSearch.ts';
import type { UnstoredMessages } from './unstoredMessages.ts';

export function registerConversationChannels(
  hub: Hub,
  chats: AgentConversations,
  search: ConversationSearch,
  unstored: UnstoredMessages,
): void {
  hub.handle(conversationMembers, {
    createAgentConversation: (_window, ...chat) => chats.createAgentConversation(...chat),
    getAgentConversations: (_window, limit) => chats.getAgentConversations(limit),
    getAgentConversation: (_window, id) => chats.getAgentConversation(id),
    deleteAgentConversation: (_window, id) => {
      // Storage comes first: should it throw, neither the index nor the windows hear of a
      // deletion. They are told even when the answer says that there was no such chat.
      const answer = chats.deleteAgentConversation(id);
      search.conversationDeleted(id);
      afterAnswer(() => hub.push.broadcastToWindows('onAgentConversationDeleted', { id }));
      return answer;
    },
    updateAgentConversationTitle: (_window, id, title) => chats.updateAgentConversationTitle(id, title),
    addAgentMessage: (_window, ...message) => {
      // Goes through UnstoredMessages, so that a message which the database refuses can be kept
      // before the error goes on to the caller.
      const added = unstored.add(...message);
      // The chat is gone, so there is nothing to index or announce.
      if (!added) return added;
      search.messageAdded(added);
      const { id, conversation_id, role } = added;
      // The windows get the ids and the role, without the text.
      afterAnswer(() => hub.push.broadcastToWindows('onAgentMessageAdded', { id, conversation_id, role }));
      return added;
    },
    getAgentMessages: (_window, id) => chats.getAgentMessages(id),
    getAgentConversationsWithPreview: (_window, ...page) => chats.getAgentConversationsWithPreview(...page),
    searchAgentConversations: (_window, query, limit) => chats.searchAgentConversations(query, limit),
    semanticSearchConversations: (_window, query, limit) => search.find(query, limit),
    getConversationsForNote: (_window, id, limit) => chats.getConversationsForNote(id, limit),
    getConversationsForContainer: (_window, ...place) => chats.getConversationsForContainer(...place),
    archiveAgentConversation: (_window, id) => chats.archiveAgentConversation(id),
    unarchiveAgentConversation: (_window, id) => chats.unarchiveAgentConversation(id),
  });
}
