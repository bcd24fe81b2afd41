import { useRef, useState } from 'react';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { withRetry } from '../../../shared/async/withRetry.ts';
import type { ContainerScope, ConversationMessage } from '../../../shared/bridge/conversations.ts';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { PAGE_ENDING } from '../../../shared/windows/pageEnding.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { WHILE_STORAGE_REFUSES } from '../../settings/untilStored.ts';
import { type Message, newMessage } from './chatRecords.ts';
import type { ChatReply } from './chatTurns.ts';

export interface ChatPersistenceOptions {
  /** Read once, when the hook is made. */
  conversationId?: number | null;
  onConversationCreated?(id: number, title: string): void;
}

export type ChatPersistence = ReturnType<typeof useChatPersistence>;

function toMessage({ role, content, metadata }: ConversationMessage): Message {
  const { toolCalls } = fieldsOf(parseJson(metadata ?? ''));
  return {
    ...newMessage(role === 'user' ? role : 'assistant', content),
    ...(Array.isArray(toolCalls) && { toolCalls }),
  };
}

type StoredMessage = Parameters<typeof bridge.addAgentMessage>;

/** The service keeps what the database refuses, but knows nothing of those that still wait behind that. */
const unsent = new Set<StoredMessage>();

const sendAll = () => {
  for (const message of unsent) void bridge.addAgentMessage(...message).catch(() => undefined);
  unsent.clear();
};
for (const moment of [PAGE_ENDING, 'beforeunload']) addEventListener(moment, sendAll);

async function storeMessage(message: StoredMessage): Promise<void> {
  if (!unsent.delete(message)) return;
  const send = () =>
    bridge.addAgentMessage(...message).catch((error) => {
      void logger.warn('Failed to save chat message', { error: messageOf(error) }, 'reasoning');
      throw error;
    });
  await withRetry(send, WHILE_STORAGE_REFUSES).catch(() => undefined);
}

/** The messages in sight and the stored conversation that they belong to. Its functions keep their identity. */
export function useChatPersistence(options: ChatPersistenceOptions = {}) {
  const latest = useRef(options);
  latest.current = options;
  const [messages, setMessages] = useState<Message[]>([]);
  const [conversationId, showId] = useState(options.conversationId ?? null);

  const [operations] = useState(() => {
    // State follows later than the code that sets it, and a save may come at once.
    let currentId = conversationId;
    let choices = 0;
    const saves = new SerialQueue();
    /** Not waited for: the list in sight is the user's record of the chat until it is stored. */
    function save(
      id: number | null,
      role: Message['role'],
      content: string,
      metadata?: Record<string, unknown>,
    ): void {
      if (id === null) return;
      const message: StoredMessage = [id, role, content, metadata];
      unsent.add(message);
      void saves.run(() => storeMessage(message));
    }
    function makeCurrent(id: number | null): void {
      currentId = id;
      showId(id);
    }
    return {
      getConversationId: () => currentId,

      async createConversation(title: string, noteId?: number | null, scope?: ContainerScope | null) {
        const place = [noteId ?? null, scope?.spaceId ?? null, scope?.folderId ?? null] as const;
        const created = await bridge.createAgentConversation(title, ...place);
        if (!created?.id) throw new Error('Conversation scope is no longer available');
        makeCurrent(created.id);
        latest.current.onConversationCreated?.(created.id, title);
        return created.id;
      },

      /** One that is gone gives way to a new chat. */
      async loadConversation(id: number): Promise<void> {
        const choice = ++choices;
        const stored = await bridge.getAgentConversation(id);
        if (choice !== choices) return;
        makeCurrent(stored ? id : null);
        setMessages(stored?.messages.map(toMessage) ?? []);
      },

      /** Settles when every message so far is stored. */
      whenStored: () => saves.idle(),

      saveUserMessage: (text: string, id = currentId) => save(id, 'user', text),

      saveAssistantMessage({ id, content, toolCalls, conversationId: owner }: ChatReply): void {
        save(owner ?? currentId, 'assistant', content, toolCalls.length > 0 ? { toolCalls } : undefined);
        if (owner !== currentId) return;
        // The user may have left its conversation and come back while it was written
        const reply = { ...newMessage('assistant', content), id, toolCalls };
        setMessages((shown) => (shown.some((message) => message.id === id) ? shown : [...shown, reply]));
      },

      handleNewChat(): void {
        choices++;
        makeCurrent(null);
        setMessages([]);
      },
    };
  });
  return { messages, setMessages, conversationId, ...operations };
}
