import { useEffect, useRef, useState } from 'react';
import { createStore, useStore } from 'zustand';
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import { i18n } from '../../settings/index.ts';
import type { Message } from './chatRecords.ts';
import type { SendOptions } from './chatTurns.ts';
import { type ChatAsker, Conversation, followChats } from './conversation.ts';

export interface ChatOptions extends ChatAsker {
  /** Read once, when the hook is made. */
  conversationId?: number | null;
}

const statusOf = (name: string): string =>
  name && i18n.t([`agentMode.tools.${name}Status`, 'agentMode.tools.using'], { name });

/** What one view shows of this window's conversations. Its functions keep their identity. */
export function useChat(options: ChatOptions = {}) {
  const latest = useRef(options);
  latest.current = options;
  const [{ shown, catchUp, ...operations }] = useState(() => {
    const shown = createStore<{ conversation: Conversation; aside: Conversation | null }>(() => ({
      conversation: new Conversation(options.conversationId ?? null),
      aside: null,
    }));
    const choices = new NewestRequest();
    const current = () => shown.getState().aside ?? shown.getState().conversation;
    return {
      shown,
      getConversationId: () => current().store.getState().id,
      setMessages: (change: (messages: Message[]) => Message[]) => current().setMessages(change),

      /** One that is gone gives way to a new chat. */
      async loadConversation(id: number): Promise<void> {
        const isNewest = choices.begin();
        const conversation = await Conversation.open(id);
        if (isNewest()) shown.setState({ conversation: conversation ?? new Conversation() });
      },

      /** What was said or deleted elsewhere. A choice that the user has made meanwhile goes before it. */
      async catchUp(id: number): Promise<void> {
        const before = shown.getState().conversation;
        if (before.store.getState().id !== id) return;
        const conversation = await Conversation.open(id);
        if (!conversation) before.turns.cancel();
        if (shown.getState().conversation === before)
          shown.setState({ conversation: conversation ?? new Conversation() });
      },

      handleNewChat(): void {
        choices.begin();
        shown.setState({ conversation: new Conversation() });
      },

      /** For a question that has nothing to do with what was said before. */
      stepAside: () => shown.setState({ aside: new Conversation() }),
      /** The conversation goes on where it was, unless the user goes on with that question. */
      stepBack: (goesOn: boolean) =>
        shown.setState(({ conversation, aside }) => ({
          conversation: (goesOn && aside) || conversation,
          aside: null,
        })),

      /** False while another message of the conversation is answered. It fails when none can be made for it. */
      send(text: string, sendOptions?: SendOptions): Promise<boolean> {
        // One that is still being opened would take the question out of sight
        choices.begin();
        return current().ask(text, latest.current, sendOptions);
      },
      askAgain: () => current().askAgain(latest.current),
      cancelStream: () => current().turns.cancel(),
      decide: (callId: string, isAllowed: boolean) => current().turns.decide(callId, isAllowed),
    };
  });
  useEffect(() => () => shown.getState().conversation.leave(), [shown]);
  // What can't be read now is read when the chat is opened next
  useEffect(() => followChats((id) => void catchUp(id).catch(() => undefined)), [catchUp]);
  const { conversation, aside } = useStore(shown);
  const { id, ...state } = useStore((aside ?? conversation).store);
  return {
    ...operations,
    ...state,
    conversationId: aside ? conversation.store.getState().id : id,
    /** The line for the tool that is shown; empty without one. */
    toolStatus: statusOf(state.activeToolName),
  };
}
