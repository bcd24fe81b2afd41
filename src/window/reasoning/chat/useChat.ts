import type { ChatView } from './chatTurns.ts';
import { type MessageSenderOptions, useChatMessageSender } from './useChatMessageSender.ts';
import { type ChatPersistenceOptions, useChatPersistence } from './useChatPersistence.ts';
import { useChatStreaming } from './useChatStreaming.ts';

export interface ChatOptions
  extends ChatPersistenceOptions,
    MessageSenderOptions,
    Omit<ChatView, 'setMessages' | 'getConversationId'> {}

/** A whole chat for one view: its stored conversation, its messages and the assistant's answers. */
export function useChat(options: ChatOptions = {}) {
  const persistence = useChatPersistence(options);
  const streaming = useChatStreaming({
    ...options,
    setMessages: persistence.setMessages,
    getConversationId: persistence.getConversationId,
    onStreamComplete(reply) {
      persistence.saveAssistantMessage(reply);
      options.onStreamComplete?.(reply);
    },
  });
  const send = useChatMessageSender({ options, persistence, streaming });
  return { ...persistence, ...streaming, send };
}
