import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { NewestRequest } from '../../../shared/async/newestRequest.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { i18n } from '../../settings/index.ts';
import { useToast } from '../../ui/kit/toasts/index.ts';
import { howLeft } from './conversation.ts';
import { type ChatOptions, useChat } from './useChat.ts';

/** A chat beside the list of conversations that it can open. Another `list` function is another list. */
export function useListedChat<Row extends { id: number; note_title?: string | null }>(
  list: () => Promise<Row[]>,
  options: ChatOptions = {},
) {
  const { toast } = useToast();
  const [listed, setListed] = useState<Row[] | null>(null);
  const [requests] = useState(() => new NewestRequest());

  const reloadList = useCallback(async (): Promise<void> => {
    const isNewest = requests.begin();
    const rows = await list().catch((error) => {
      logger.warn('Failed to list conversations', { error: messageOf(error) }, 'reasoning');
      return null;
    });
    if (isNewest()) setListed((before) => rows ?? before ?? []);
  }, [list, requests]);
  useEffect(() => {
    const reload = () => void reloadList();
    reload();
    const stops = [bridge.onAgentMessageAdded(reload), bridge.onAgentConversationDeleted(reload)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [reloadList]);

  const chat = useChat(options);

  const tellFailure = (error: unknown): void =>
    void toast({
      title: i18n.t('common.error'),
      description: error ? messageOf(error) : undefined,
      variant: 'destructive',
    });

  async function open(id: number): Promise<void> {
    if (id === chat.getConversationId()) return;
    await chat.loadConversation(id);
    if (chat.getConversationId() === null) await reloadList();
  }

  const [resumedId, setResumedId] = useState<number | null>(null);
  function openById(id: number, isResumed: boolean): void {
    setResumedId(isResumed ? id : null);
    open(id).catch(tellFailure);
  }

  // Whoever looked elsewhere comes back to the talk that he was in
  const hasReturned = useRef(false);
  const [isBack, setIsBack] = useState(false);
  const goBack = useEffectEvent((rows: Row[]) => {
    // A talk about a note goes on beside that
    const left = rows.find(({ id, note_title }) =>
      typeof note_title === 'string' ? howLeft(id) === 'answering' : howLeft(id),
    );
    if (!left || chat.messages.length > 0) return;
    setIsBack(howLeft(left.id) === 'answering');
    openById(left.id, true);
  });
  useEffect(() => {
    if (!listed || hasReturned.current) return;
    hasReturned.current = true;
    goBack(listed);
  }, [listed]);

  return {
    ...chat,
    listed,
    /** The user has come back to an answer that he didn't wait for. */
    isBack,
    reloadList,
    tellFailure,
    /** Answers whether the question was taken. */
    ask: (text: string, pasted?: string): Promise<boolean> =>
      chat.send(text, pasted ? { pasted } : undefined).catch((error) => {
        tellFailure(error);
        return false;
      }),
    openConversation: (id: number) => openById(id, false),
    /** Without a word of the user, who may be typing already. */
    resumeConversation: (id: number) => openById(id, true),
    isResumed: resumedId !== null && resumedId === chat.conversationId,
  };
}
