import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { useTextUndo } from '../../../notes/useTextUndo.ts';
import { deliverAssistantResponse } from '../../../reasoning/chat/assistantResponseDelivery.ts';
import { newMessage } from '../../../reasoning/chat/chatRecords.ts';
import { type ChatReply, chatFailureText, type SendOptions } from '../../../reasoning/chat/chatTurns.ts';
import { useChat } from '../../../reasoning/chat/useChat.ts';
import { undoToolUse } from '../../../reasoning/tools/toolUndo.ts';
import { getSettings, i18n } from '../../../settings/index.ts';
import { useToast, useUndoToast } from '../../kit/toasts/index.ts';
import type { PendingAssistantCommand } from './assistantLifecycle.ts';
import type { AssistantPanel } from './useAssistantPanel.ts';

type Chat = ReturnType<typeof useChat>;

const UNDO_NEEDS = { bridge, getVocabulary: getSettings };

/** A conversation that cannot be loaded gives way to a new one, so the panel never shows half of it. */
function useRestored({ conversationId, loadConversation, handleNewChat }: Chat): boolean {
  const { toast } = useToast();
  const [isRestored, setIsRestored] = useState(conversationId === null);
  const restore = useEffectEvent(async () => {
    try {
      if (conversationId !== null) await loadConversation(conversationId);
    } catch (error) {
      logger.error('Failed to restore Assistant conversation', { error: messageOf(error) }, 'reasoning');
      toast({ title: i18n.t('common.error'), variant: 'destructive' });
      handleNewChat();
    }
    setIsRestored(true);
  });
  useEffect(() => void restore(), []);
  return isRestored;
}

/** The panel's conversation, which goes on where its last opening left it. */
export function useAssistantChat({ conversationId, lifecycle }: AssistantPanel) {
  const chat = useChat({
    conversationId,
    inferenceScope: 'dictationAgent',
    onResponseContent: lifecycle.handleResponseContent,
    // At once: after a pasted answer the chat goes without being drawn again
    onConversationCreated: (id) => lifecycle.report({ conversationId: id }),
  });
  const { isSending, cancelStream } = chat;
  // Nothing is pasted any more once the panel has gone
  useEffect(() => cancelStream, [cancelStream]);
  const isRestored = useRestored(chat);

  /** False while another message is being answered. One that cannot be sent gets its error for an answer. */
  const ask = (text: string, options: SendOptions): Promise<boolean> =>
    chat.send(text, options).catch((error) => {
      const answer = newMessage('assistant', chatFailureText(error, i18n.t));
      chat.setMessages((messages) => [...messages, answer]);
      return true;
    });

  const isBusy = isSending || chat.activeToolName !== '' || chat.agentState !== 'idle';
  return { ...chat, ask, isRestored, isBusy };
}

type AssistantChat = ReturnType<typeof useAssistantChat>;

interface CommandWitness {
  onSelectionUsed(): void;
  onSelectionHidden(isHidden: boolean): void;
  onCopied(answer: string): void;
}

/** Sends each spoken command once, as soon as the chat is free, and brings its answer to where it belongs. */
export function useSpokenCommand(
  { pendingCommand, lifecycle }: AssistantPanel,
  chat: AssistantChat,
  witness: CommandWitness,
) {
  const takenId = useRef<number>(null);
  const offerUndo = useUndoToast();
  const takeBack = useTextUndo();

  const send = useEffectEvent(async (command: PendingAssistantCommand) => {
    const { id, text, attachment, selectedContext, delivery, answer } = command;
    takenId.current = id;
    witness.onSelectionHidden(command.isSelectionHidden === true);
    if (selectedContext) witness.onSelectionUsed();
    let isPasted = false;
    async function onComplete({ content, toolCalls }: ChatReply): Promise<void> {
      if (!delivery) return;
      const { pasted, copied } = await deliverAssistantResponse(delivery, content);
      isPasted = pasted;
      // The panel, where it would be offered back, stays away from somebody who writes
      for (const { result = '', undo } of pasted ? toolCalls : [])
        if (undo) offerUndo(result, () => takeBack(() => undoToolUse(undo, UNDO_NEEDS)));
      if (copied) witness.onCopied(content);
    }
    const suppressResponseContent = delivery?.mode === 'paste';
    const hasRun = await chat.ask(text, {
      attachment,
      selectedContext,
      answer,
      suppressResponseContent,
      onComplete,
    });
    if (hasRun) lifecycle.handleCommandSettled(id, { showPanel: !isPasted });
    else takenId.current = null;
  });

  const isFree = chat.isRestored && !chat.isSending;
  useEffect(() => {
    if (isFree && pendingCommand && pendingCommand.id !== takenId.current) void send(pendingCommand);
  }, [isFree, pendingCommand]);
}
