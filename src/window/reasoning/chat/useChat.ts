import { useCallback, useRef } from 'react';
import { newMessage } from './chatRecords.ts';
import type { ChatView, SendOptions } from './chatTurns.ts';
import {
  type ChatPersistence,
  type ChatPersistenceOptions,
  useChatPersistence,
} from './useChatPersistence.ts';
import { useChatStreaming } from './useChatStreaming.ts';

const TITLE_CHARACTERS = 50;

export const conversationTitleOf = (firstMessage: string): string =>
  firstMessage.length > TITLE_CHARACTERS ? `${firstMessage.slice(0, TITLE_CHARACTERS)}...` : firstMessage;

export interface ChatOptions extends ChatPersistenceOptions, Omit<ChatView, 'setMessages'> {
  /** Names a new conversation and attaches it. Without this it stands alone and bears its first words. */
  createConversation?(text: string, create: ChatPersistence['createConversation']): Promise<number>;
  onBeforeSend?(): void;
  onMessagePersisted?(message: { conversationId: number; text: string; isFirstMessage: boolean }): unknown;
  onSendingChange?(isSending: boolean): void;
}

/** A whole chat for one view: its stored conversation, its messages and the assistant's answers. */
export function useChat(options: ChatOptions = {}) {
  const persistence = useChatPersistence(options);
  const streaming = useChatStreaming({
    ...options,
    setMessages: persistence.setMessages,
    onStreamComplete(reply) {
      persistence.saveAssistantMessage(reply);
      options.onStreamComplete?.(reply);
    },
  });
  const latest = useRef({ options, persistence, streaming });
  latest.current = { options, persistence, streaming };
  const isSending = useRef(false);

  /** False while another message is being answered. It fails when no conversation can be made for it. */
  const send = useCallback(async (text: string, sendOptions?: SendOptions): Promise<boolean> => {
    if (isSending.current) return false;
    const { options: view, persistence: stored, streaming: model } = latest.current;
    isSending.current = true;
    view.onSendingChange?.(true);
    try {
      view.onBeforeSend?.();
      const conversationId =
        stored.getConversationId() ??
        (await (view.createConversation?.(text, stored.createConversation) ??
          stored.createConversation(conversationTitleOf(text))));
      const history = latest.current.persistence.messages;
      const question = newMessage('user', text);
      stored.setMessages((messages) => [...messages, question]);
      stored.saveUserMessage(text, conversationId);
      await view.onMessagePersisted?.({ conversationId, text, isFirstMessage: history.length === 0 });
      await model.sendToAI(text, [...history, question], { ...sendOptions, conversationId });
      return true;
    } finally {
      isSending.current = false;
      latest.current.options.onSendingChange?.(false);
    }
  }, []);

  return { ...persistence, ...streaming, send };
}
