import { useTranslation } from 'react-i18next';
import type { AttachedChat } from '../../notes/chat/useAttachedChat.ts';
import { useUiLocale } from '../../settings/index.ts';
import { Button } from '../kit/controls/index.ts';
import { formatShortDate } from '../kit/dates/dateFormatting.ts';
import { ChevronDownIcon, PlusIcon } from '../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../kit/menus/index.ts';

/** Changes between the conversations of a note or a folder. */
export function ConversationSelector({ chat }: { chat: AttachedChat }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { conversations, conversationId } = chat;
  const active = conversations.find(({ id }) => id === conversationId);
  const shown = active?.title ?? t('embeddedChat.newChat');
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          className="min-w-0 max-w-full shrink"
          aria-label={`${shown}. ${t('embeddedChat.conversationSelector')}`}
        >
          <bdi className="truncate">{shown}</bdi>
          <ChevronDownIcon size={13} className="shrink-0" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="w-72">
        <DropdownMenuItem onSelect={chat.handleNewChat}>
          <PlusIcon size={14} />
          {t('embeddedChat.newChat')}
        </DropdownMenuItem>
        {conversations.length > 0 && <DropdownMenuSeparator />}
        <DropdownMenuRadioGroup
          value={String(conversationId)}
          onValueChange={(id) => chat.openConversation(Number(id))}
        >
          {conversations.map(({ id, title, updated_at }) => (
            <DropdownMenuRadioItem key={id} value={String(id)}>
              <bdi className="min-w-0 truncate">{title}</bdi>
              <span className="ms-auto shrink-0 text-muted-foreground text-xs">
                {formatShortDate(updated_at, locale)}
              </span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
