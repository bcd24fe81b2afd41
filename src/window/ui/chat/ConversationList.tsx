import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConversationPreview } from '../../../shared/bridge/conversations.ts';
import { classNames } from '../kit/classNames.ts';
import { Button, type ButtonProps } from '../kit/controls/index.ts';
import { ArchiveBoxIcon, ComposeIcon, FindIcon, type Icon } from '../kit/icons/index.ts';
import { isLetterKey } from '../kit/keys/isLetterKey.ts';
import { VirtualRows } from '../kit/scrolling/VirtualRows.tsx';
import { useDelayedFlag } from '../kit/useDelayedFlag.ts';
import { type ConversationActions, ConversationRow } from './ConversationRow.tsx';
import { buildConversationRows, type ConversationListRow, neighbourOf } from './conversationRows.ts';

interface ConversationListProps extends ConversationActions {
  /** Null until the first answer. */
  conversations: readonly ConversationPreview[] | null;
  activeId: number | null;
  onNewChat(): void;
  onSearch(): void;
  /** The letter that is just being pressed on the open chat's row is meant for the chat. */
  onType(): void;
  className?: string;
}

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowUp: -1 };

const heightOf = (row: ConversationListRow) => ('label' in row ? 32 : 52);

const ListButton = ({ icon: Sign, children, ...props }: ButtonProps & { icon: Icon }) => (
  <Button
    variant="ghost"
    className="h-8 justify-start px-2.5 font-normal text-foreground aria-pressed:bg-surface-3"
    {...props}
  >
    <Sign size={15} className="text-muted-foreground" />
    {children}
  </Button>
);

const Placeholder = () =>
  [1, 2, 3, 4].map((row) => (
    <div key={row} className="flex h-13 animate-pulse flex-col justify-center gap-2 px-2.5">
      <i className="h-2.5 w-2/3 rounded-full bg-surface-3" />
      <i className="h-2 rounded-full bg-surface-3" />
    </div>
  ));

function Rows({
  rows,
  activeId,
  onType,
  ...actions
}: ConversationActions &
  Pick<ConversationListProps, 'activeId' | 'onType'> & { rows: ConversationListRow[] }) {
  const list = useRef<HTMLDivElement>(null);
  const isWalking = useRef(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus follows the keys to each row
  useEffect(() => {
    if (isWalking.current) list.current?.querySelector<HTMLElement>('[aria-current="true"]')?.focus();
    isWalking.current = false;
  }, [activeId]);

  function followKey(event: KeyboardEvent): void {
    if (isLetterKey(event) && (event.target as Element).ariaCurrent === 'true') onType();
    const step = STEPS[event.key];
    // A row's menu has used the key already
    if (!step || event.defaultPrevented) return;
    event.preventDefault();
    const ids = rows.flatMap((row) => ('label' in row ? [] : row.conversation.id));
    const next = neighbourOf(ids, activeId, step);
    isWalking.current = true;
    if (next !== undefined) actions.onSelect(next);
  }

  return (
    <div ref={list}>
      <VirtualRows
        rows={rows}
        heightOf={heightOf}
        keep={({ key }) => key === String(activeId)}
        onKeyDown={followKey}
      >
        {(row) =>
          'label' in row ? (
            <h2 className="kit-eyebrow px-2.5 pt-3">{row.label}</h2>
          ) : (
            <ConversationRow
              conversation={row.conversation}
              isActive={row.conversation.id === activeId}
              {...actions}
            />
          )
        }
      </VirtualRows>
    </div>
  );
}

export function ConversationList({
  conversations,
  onNewChat,
  onSearch,
  className,
  ...props
}: ConversationListProps) {
  const { t } = useTranslation();
  const [wantsArchive, setWantsArchive] = useState(false);
  const isSlow = useDelayedFlag(conversations === null, 150);
  const hasArchive = conversations?.some(({ archived_at }) => archived_at) ?? false;
  if (wantsArchive && !hasArchive) setWantsArchive(false);
  const rows = useMemo(() => {
    const shown = conversations?.filter(({ archived_at }) => Boolean(archived_at) === wantsArchive);
    return buildConversationRows(shown ?? [], t);
  }, [conversations, wantsArchive, t]);

  return (
    <nav
      aria-label={t('chat.conversations')}
      className={classNames(
        '@2xl:w-64 w-full shrink-0 flex-col border-border-subtle @2xl:border-e',
        className,
      )}
    >
      <div className="flex flex-col gap-px px-2 pt-3">
        <ListButton icon={ComposeIcon} onClick={onNewChat}>
          {t('chat.newChat')}
        </ListButton>
        <ListButton icon={FindIcon} onClick={onSearch}>
          {t('chat.searchChats')}
        </ListButton>
        {hasArchive && (
          <ListButton
            icon={ArchiveBoxIcon}
            aria-pressed={wantsArchive}
            onClick={() => setWantsArchive(!wantsArchive)}
          >
            {t('chat.archived')}
          </ListButton>
        )}
      </div>
      <div className="kit-scroll min-h-0 flex-1 px-2 pb-2">
        {isSlow && <Placeholder />}
        {rows.length > 0 && <Rows rows={rows} {...props} />}
        {conversations && rows.length === 0 && (
          <div className="flex h-full flex-col items-center justify-center gap-3 text-center text-muted-foreground">
            {t('chat.noConversations')}
            <Button variant="outline" size="sm" onClick={onNewChat}>
              {t('chat.newChat')}
            </Button>
          </div>
        )}
      </div>
    </nav>
  );
}
