import { useTranslation } from 'react-i18next';
import type { ChatContainer } from '../../notes/chat/chatContexts.ts';
import { useContainerChat } from '../../notes/chat/useAttachedChat.ts';
import { AssistantInput } from './AssistantInput.tsx';
import { ChatMessageList } from './ChatMessageList.tsx';
import { ConversationSelector } from './ConversationSelector.tsx';
import { QuestionChips } from './QuestionChips.tsx';

const OVERVIEW_ASK_CHIPS = [
  'notes.overview.ask.chips.catchUp',
  'notes.overview.ask.chips.keyDecisions',
  'notes.overview.ask.chips.inFlight',
];

/** The chat about one space or folder, above its notes. */
export function ContainerAskBar(container: ChatContainer) {
  const { t } = useTranslation();
  const chat = useContainerChat(container);
  const isEmpty = chat.messages.length === 0;
  const { space, folder } = container;
  const place = folder ? `folder-${folder.id}` : `space-${space.id}`;
  return (
    <section aria-label={t('embeddedChat.title')} className="flex flex-col gap-2.5">
      {(!isEmpty || chat.conversations.length > 0) && (
        <div className="flex">
          <ConversationSelector chat={chat} />
        </div>
      )}
      <ChatMessageList chat={chat} className="max-h-[min(26rem,50vh)]" columnClassName="px-3 pb-4" />
      <AssistantInput
        place={`${place}.${chat.conversationId ?? 'new'}`}
        isResumed={chat.isResumed}
        isSending={chat.isSending}
        placeholder={t('notes.overview.ask.placeholder')}
        className="[anchor-name:none]" // So far up, notices need not stand above it
        onTextSubmit={chat.ask}
        onCancel={chat.cancelStream}
      />
      {isEmpty && (
        <QuestionChips
          questions={OVERVIEW_ASK_CHIPS.map((key) => t(key))}
          className="flex-wrap justify-center"
          disabled={chat.isSending}
          onAsk={chat.ask}
        />
      )}
    </section>
  );
}
