import type { Ref } from 'react';
import { useTranslation } from 'react-i18next';
import type { AttachedChat } from '../../notes/chat/useAttachedChat.ts';
import { classNames } from '../kit/classNames.ts';
import { IconButton } from '../kit/controls/index.ts';
import { CloseIcon, SidebarIcon } from '../kit/icons/index.ts';
import { useWindowEscape } from '../kit/keys/useWindowKeys.ts';
import { AssistantInput } from './AssistantInput.tsx';
import { ChatMessageList } from './ChatMessageList.tsx';
import { ConversationSelector } from './ConversationSelector.tsx';
import { ModelNotice } from './ModelNotice.tsx';

export type ChatPanelMode = 'hidden' | 'floating' | 'sidebar';

interface NoteChatPanelProps {
  ref?: Ref<HTMLElement>;
  chat: AttachedChat;
  /** Names what the chat is about. */
  place: string;
  isFloating: boolean;
  emptyText: string;
  onModeChange(mode: ChatPanelMode): void;
}

export function NoteChatPanel({ ref, chat, place, isFloating, emptyText, onModeChange }: NoteChatPanelProps) {
  const { t } = useTranslation();

  useWindowEscape(() => {
    if (isFloating) onModeChange('hidden');
  });

  return (
    <section
      ref={ref}
      aria-label={t('embeddedChat.title')}
      className={classNames(
        'flex flex-col',
        isFloating ? 'chat-floating' : 'w-[340px] max-w-full shrink-0 border-border-subtle border-s',
      )}
    >
      <header className="flex items-center p-1.5">
        <ConversationSelector chat={chat} />
        <IconButton
          label={t(isFloating ? 'embeddedChat.dock' : 'embeddedChat.undock')}
          className="ms-auto shrink-0"
          onClick={() => onModeChange(isFloating ? 'sidebar' : 'floating')}
        >
          <SidebarIcon size={16} className="ltr:-scale-x-100" />
        </IconButton>
        <IconButton
          label={t('embeddedChat.close')}
          className="shrink-0"
          onClick={() => onModeChange('hidden')}
        >
          <CloseIcon size={16} />
        </IconButton>
      </header>
      <ChatMessageList
        chat={chat}
        className="flex-auto"
        columnClassName="px-4 pt-1 pb-4"
        emptyState={<p className="m-auto px-4 text-center text-muted-foreground">{emptyText}</p>}
      />
      {chat.messages.length === 0 && <ModelNotice className="justify-center px-4" />}
      <AssistantInput
        autoFocus
        voiceDraft
        className="m-3 mt-1"
        place={`${place}.${chat.conversationId ?? 'new'}`}
        isResumed={chat.isResumed}
        isSending={chat.isSending}
        onTextSubmit={chat.ask}
        onCancel={chat.cancelStream}
      />
    </section>
  );
}
