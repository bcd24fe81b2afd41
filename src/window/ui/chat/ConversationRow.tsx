import { useTranslation } from 'react-i18next';
import type { ConversationPreview } from '../../../shared/bridge/conversations.ts';
import { withoutMarks } from '../../../shared/notes/withoutMarks.ts';
import { noteChatTitle } from '../../notes/chat/useAttachedChat.ts';
import { useUiLocale } from '../../settings/index.ts';
import { classNames } from '../kit/classNames.ts';
import { IconButton } from '../kit/controls/index.ts';
import { ArchiveBoxIcon, MoreIcon, TrashIcon, UnarchiveIcon } from '../kit/icons/index.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../kit/menus/index.ts';
import { formatCompactAge } from './conversationRows.ts';

export interface ConversationActions {
  onSelect(id: number): void;
  onArchive(conversation: ConversationPreview): void;
  onDelete(id: number): void;
}

/** More than a row is wide. */
const PREVIEW_CHARS = 200;

interface ConversationRowProps extends ConversationActions {
  conversation: ConversationPreview;
  isActive: boolean;
}

export function ConversationRow({ conversation, isActive, ...actions }: ConversationRowProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { id, note_title, note_preview, last_message, updated_at, archived_at } = conversation;
  const title =
    typeof note_title === 'string' ? noteChatTitle(note_title, note_preview ?? '') : conversation.title;
  const preview = withoutMarks(last_message ?? '').slice(0, PREVIEW_CHARS);
  return (
    <div className="chat-row">
      <button
        type="button"
        aria-current={isActive}
        className="kit-focusable flex size-full flex-col justify-center rounded-[inherit] px-2.5 text-start"
        onClick={() => actions.onSelect(id)}
      >
        <span className="flex w-full items-baseline justify-between gap-2">
          <bdi className={classNames('truncate', isActive && 'font-semibold')}>
            {title || t('notes.list.untitled')}
          </bdi>
          <time dir="auto" className="shrink-0 text-[11px] text-muted-foreground">
            {formatCompactAge(updated_at, t, locale)}
          </time>
        </span>
        {preview && preview !== title && (
          <bdi className="max-w-full self-start truncate text-muted-foreground text-xs">{preview}</bdi>
        )}
      </button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton label={t('common.actions')} className="absolute end-1 top-1 size-6 rounded-md">
            <MoreIcon size={14} />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => actions.onArchive(conversation)}>
            {archived_at ? <UnarchiveIcon size={14} /> : <ArchiveBoxIcon size={14} />}
            {t(archived_at ? 'chat.unarchive' : 'chat.archive')}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem className="text-destructive" onSelect={() => actions.onDelete(id)}>
            <TrashIcon size={14} />
            {t('chat.delete')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
