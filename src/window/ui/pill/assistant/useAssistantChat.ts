import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/messageOf.ts';
import { bridge } from '../../../bridge/index.ts';
import { logger } from '../../../logger.ts';
import { useTextUndo } from '../../../notes/useTextUndo.ts';
import { deliverAssistantResponse } from '../../../reasoning/chat/assistantResponseDelivery.ts';
import { newMessage, type ToolCall } from '../../../reasoning/chat/chatRecords.ts';
import { chatFailureText, type SendOptions } from '../../../reasoning/chat/chatTurns.ts';
import { documentText } from '../../../reasoning/chat/documentText.ts';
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

const LONGEST_NOTICE = 160;

interface CommandWitness {
  onSelectionUsed(): void;
  /** The key of a text, which stands until the next command. */
  onRemark(remark: string | undefined): void;
  onCopied(answer: string): void;
}

/** Sends each spoken command once, as soon as the chat is free, and brings its answer to where it belongs. */
export function useSpokenCommand(
  { pendingCommand, lifecycle }: AssistantPanel,
  chat: AssistantChat,
  witness: CommandWitness,
) {
  const takenId = useRef<number>(null);
  const { toast } = useToast();
  const offerUndo = useUndoToast();
  const takeBack = useTextUndo();

  function tell(answer: string, acts: ToolCall[]): void {
    const undos = acts.flatMap(({ undo }) => undo ?? []).reverse();
    async function undoAll(): Promise<boolean> {
      let isBack = true;
      for (const undo of undos) isBack = (await undoToolUse(undo, UNDO_NEEDS)) !== false && isBack;
      return isBack;
    }
    if (undos.length > 0) offerUndo(answer, () => takeBack(undoAll));
    else toast({ title: answer });
  }

  const send = useEffectEvent(async (command: PendingAssistantCommand) => {
    const { id, text, dictated, attachment, selectedContext, delivery, answer } = command;
    takenId.current = id;
    witness.onRemark(command.remark);
    if (selectedContext) witness.onSelectionUsed();
    const isForDocument = delivery?.mode === 'paste';
    let showPanel = true;
    async function onComplete(reply: string, acts: ToolCall[]): Promise<void> {
      if (!delivery) return;
      const content = isForDocument ? documentText(text, reply, dictated) : reply;
      if (acts.length > 0) {
        // It goes by itself, where the panel would stand in the way of somebody who writes
        showPanel = !isForDocument || lifecycle.claimsWindow || content.length > LONGEST_NOTICE;
        if (!showPanel) tell(content, acts);
        return;
      }
      const { pasted, copied } = await deliverAssistantResponse(delivery, content);
      showPanel = !pasted;
      if (copied) witness.onCopied(content);
    }
    // One letter must not colour the next
    if (isForDocument) chat.stepAside();
    const hasRun = await chat.ask(text, {
      attachment,
      selectedContext,
      answer,
      isForDocument,
      onComplete,
    });
    if (hasRun) chat.stepBack(lifecycle.handleCommandSettled(id, { showPanel }));
    else takenId.current = null;
  });

  const isFree = chat.isRestored && !chat.isSending;
  useEffect(() => {
    if (isFree && pendingCommand && pendingCommand.id !== takenId.current) void send(pendingCommand);
  }, [isFree, pendingCommand]);
}
