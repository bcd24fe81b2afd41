/*
 * Lays out the conversation list beside the open conversation and its input field, and joins them
 * through one chat object. Choosing, starting or finding a conversation changes that object's id,
 * from which the message list, the field and the stored last chat all follow. Deleting and
 * archiving share one path, which asks the bridge, leaves the conversation if it is the open one,
 * and reloads the list.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConversationPreview } from '../../../shared/bridge/conversations.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { PAGE_RETURNING } from '../../../shared/windows/pageEnding.ts';
import { bridge } from '../../bridge/index.ts';
import { addToDraft, hasDraft } from '../../drafts.ts';
import { readPreference, removePreference, writePreference } from '../../preferences.ts';
import { endAnswer } from '../../reasoning/chat/conversation.ts';
import { useListedChat } from '../../reasoning/chat/useListedChat.ts';
import { classNames } from '../kit/classNames.ts';
import { Button } from '../kit/controls/index.ts';
import { ConfirmDialog } from '../kit/dialogs/index.ts';
import { ArrowLeftIcon, ChatIcon } from '../kit/icons/index.ts';
import { useWindowKeys } from '../kit/keys/useWindowKeys.ts';
import { lazyPart } from '../kit/lazyPart.tsx';
import { EmptyStateCard } from '../kit/page/index.ts';
import { AssistantInput } from './AssistantInput.tsx';
import { ChatMessageList } from './ChatMessageList.tsx';
import { ConversationList } from './ConversationList.tsx';
import { ModelNotice } from './ModelNotice.tsx';

const ConversationSearch = lazyPart(
  () => import('../panel/search/ConversationSearch.tsx'),
  'ConversationSearch',
);

/**
 * Counts for each of the two requests, so up to 400 conversations can be listed.
 */
const MOST_LISTED = 200;

async function listConversations(): Promise<ConversationPreview[]> {
  const lists = [false, true].map((archived) =>
    bridge.getAgentConversationsWithPreview(MOST_LISTED, 0, archived),
  );
  // Promise.all keeps the order of the requests, so the archived ones come last. If either request
  // fails, the whole listing fails.
  return (await Promise.all(lists)).flat();
}

function useNewChatKey(startNewChat: () => void): void {
  useWindowKeys((event) => {
    const isCommand = bridge.getPlatform() === 'darwin' ? event.metaKey : event.ctrlKey;
    if (!isCommand || event.key !== 'n') return;
    event.preventDefault();
    startNewChat();
  });
}

const LAST_CHAT = 'lastChat';
const CHAT_BEFORE_RESTART = 'chatBeforeRestart';

/**
 * Whoever left in the middle of a question finds it where it was typed, and whoever reads a chat while another version takes
 * over finds that open again.
 */
function useReturnToChat(openId: number | null, open: (id: number) => void): void {
  // A chat kept for the restart goes first. Otherwise the last one opens only if it has a draft
  // and the new chat has none: with '7' stored and a draft under chat.7, chat 7 opens, but a draft
  // under chat.new keeps the new chat in front.
  const goBack = useEffectEvent(() => {
    const read = readPreference(CHAT_BEFORE_RESTART);
    // Removed as soon as it is read, so that it counts for one start only.
    removePreference(CHAT_BEFORE_RESTART);
    const last = readPreference(LAST_CHAT);
    const isAsking = last !== null && hasDraft(`chat.${last}`) && !hasDraft('chat.new');
    const id = read ?? (isAsking ? last : null);
    if (id) open(Number(id));
  });
  // An effect event, because the listener is added once at mount and must still see the id that is
  // open when the page goes.
  const keepOpen = useEffectEvent(() => openId !== null && writePreference(CHAT_BEFORE_RESTART, openId));
  useEffect(() => {
    goBack();
    const keep = () => void keepOpen();
    addEventListener(PAGE_RETURNING, keep);
    return () => removeEventListener(PAGE_RETURNING, keep);
  }, []);
  // Stands after the effect that calls goBack, since effects run in order and the stored id must
  // be read before this one can replace it. A new chat has no id yet and leaves the stored one
  // alone.
  useEffect(() => {
    if (openId !== null) writePreference(LAST_CHAT, openId);
  }, [openId]);
}

/** The control panel's page of conversations with the assistant. */
export function ChatView() {
  const { t } = useTranslation();
  const chat = useListedChat(listConversations);
  const [isSearching, setIsSearching] = useState(false);
  const [idToDelete, setIdToDelete] = useState<number | null>(null);
  // A counter and not a flag, so that asking for the focus twice in a row is a change both times.
  const [focusTurn, setFocusTurn] = useState(0);
  // A narrow window shows the list or a conversation, and otherwise both
  const [showsList, setShowsList] = useState(true);
  const inNarrow = (isShown: boolean) => (isShown ? 'flex' : '@2xl:flex hidden');

  const writeOn = () => setFocusTurn((turn) => turn + 1);
  // The new turn and the hidden list reach the screen in one render, so in a narrow window the
  // field is already visible when it is given the focus.
  function startNewChat(): void {
    chat.handleNewChat();
    writeOn();
    setShowsList(false);
  }
  useNewChatKey(startNewChat);
  useReturnToChat(chat.conversationId, (id) => {
    setShowsList(false);
    chat.resumeConversation(id);
  });

  function openConversation(id: number): void {
    setShowsList(false);
    chat.openConversation(id);
  }

  function openFound(id: number, typedOn: string): void {
    // The field reads its draft under the same key, made from its place, so words typed on for
    // chat 7 wait under chat.7 when it opens.
    if (typedOn) addToDraft(`chat.${id}`, 'question', typedOn);
    openConversation(id);
    writeOn();
  }

  async function putAway(id: number, request: (id: number) => Promise<IpcResult>): Promise<void> {
    // A request that rejects leaves this function at once, without a reload, and the callers pass
    // it to tellFailure. One that answers without success is told here, and the list is still
    // reloaded.
    const { success, error } = await request(id);
    if (!success) chat.tellFailure(error);
    else if (id === chat.getConversationId()) startNewChat();
    await chat.reloadList();
  }

  // The message list is keyed by the conversation and starts afresh with each one, scroll position
  // included. The input has no key and stays mounted, so it can carry along what was typed under
  // 'new' when the conversation gets its id.
  return (
    <div className="@container h-full">
      <div className="flex h-full">
        <ConversationList
          className={inNarrow(showsList)}
          conversations={chat.listed}
          activeId={chat.conversationId}
          onNewChat={startNewChat}
          onSearch={() => setIsSearching(true)}
          onSelect={openConversation}
          onType={writeOn}
          onDelete={setIdToDelete}
          onArchive={({ id, archived_at }) =>
            putAway(
              id,
              archived_at ? bridge.unarchiveAgentConversation : bridge.archiveAgentConversation,
            ).catch(chat.tellFailure)
          }
        />
        <div className={classNames('min-h-0 min-w-0 flex-1 flex-col', inNarrow(!showsList))}>
          <Button
            variant="ghost"
            size="sm"
            className="m-2 @2xl:hidden self-start"
            onClick={() => setShowsList(true)}
          >
            <ArrowLeftIcon size={14} className="rtl:rotate-180" />
            {t('chat.conversations')}
          </Button>
          <ChatMessageList
            key={chat.conversationId}
            chat={chat}
            className="flex-1"
            columnClassName="mx-auto max-w-3xl p-6"
            emptyState={
              <EmptyStateCard
                icon={ChatIcon}
                title={t('chat.newChatEmpty')}
                className="min-h-0 flex-1 border-0"
              />
            }
          />
          <div className="mx-auto w-full max-w-3xl px-5 pt-1 pb-5">
            {chat.messages.length === 0 && <ModelNotice className="mb-3 justify-center" />}
            <AssistantInput
              autoFocus
              focusTurn={focusTurn}
              voiceDraft
              place={String(chat.conversationId ?? 'new')}
              isResumed={chat.isResumed}
              isSending={chat.isSending}
              onTextSubmit={chat.ask}
              onCancel={chat.cancelStream}
            />
          </div>
        </div>
      </div>
      {isSearching && (
        <ConversationSearch open onOpenChange={setIsSearching} onConversationSelect={openFound} />
      )}
      <ConfirmDialog
        open={idToDelete !== null}
        onOpenChange={() => setIdToDelete(null)}
        variant="destructive"
        title={t('chat.delete')}
        description={t('chat.deleteConfirm')}
        onConfirm={() => {
          if (idToDelete === null) return;
          // Ended before the deletion is requested, so that no answer is still being written to a
          // conversation that is going away.
          endAnswer(idToDelete);
          putAway(idToDelete, bridge.deleteAgentConversation).catch(chat.tellFailure);
        }}
      />
    </div>
  );
}
