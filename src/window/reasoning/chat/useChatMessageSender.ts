import { useCallback, useRef, useState } from 'react';
import { newMessage } from './chatRecords.ts';
import type { SendOptions } from './chatTurns.ts';
import type { ChatPersistence } from './useChatPersistence.ts';
import type { ChatStreaming } from './useChatStreaming.ts';

const TITLE_CHARACTERS = 50;

const conversationTitleOf = (firstMessage: string): string =>
  firstMessage.length > TITLE_CHARACTERS ? `${firstMessage.slice(0, TITLE_CHARACTERS)}...` : firstMessage;

export interface MessageSenderOptions {
  /** Names a new conversation and attaches it. Without this it stands alone and bears its first words. */
  createConversation?(text: string, create: ChatPersistence['createConversation']): Promise<number>;
  onBeforeSend?(): void;
  onMessagePersisted?(message: { conversationId: number; text: string; isFirstMessage: boolean }): unknown;
  onSendingChange?(isSending: boolean): void;
}

interface MessageSenderNeeds {
  options: MessageSenderOptions;
  persistence: ChatPersistence;
  streaming: Pick<ChatStreaming, 'sendToAI'>;
}

/** Sends what the user writes: into the list and the stored conversation first, then to the assistant. */
export function useChatMessageSender(needs: MessageSenderNeeds) {
  const latest = useRef(needs);
  latest.current = needs;
  /** The conversations in which a message is being answered; null stands for one that is still being made. */
  const [busy] = useState(() => new Set<number | null>());

  /** False while another message of its conversation is answered. It fails when no conversation can be made for it. */
  return useCallback(
    async (text: string, sendOptions?: SendOptions): Promise<boolean> => {
      const { options, persistence, streaming } = latest.current;
      const existingId = persistence.getConversationId();
      if (busy.has(existingId)) return false;
      const createConversation = () =>
        options.createConversation?.(text, persistence.createConversation) ??
        persistence.createConversation(conversationTitleOf(text));
      let place = existingId;
      busy.add(place);
      options.onSendingChange?.(true);
      try {
        options.onBeforeSend?.();
        const conversationId = existingId ?? (await createConversation());
        busy.delete(place);
        place = conversationId;
        busy.add(place);
        const history = latest.current.persistence.messages;
        const question = newMessage('user', text);
        persistence.setMessages((messages) => [...messages, question]);
        persistence.saveUserMessage(text, conversationId);
        await options.onMessagePersisted?.({ conversationId, text, isFirstMessage: history.length === 0 });
        await streaming.sendToAI(text, [...history, question], { ...sendOptions, conversationId });
        return true;
      } finally {
        busy.delete(place);
        latest.current.options.onSendingChange?.(busy.size > 0);
      }
    },
    [busy],
  );
}
