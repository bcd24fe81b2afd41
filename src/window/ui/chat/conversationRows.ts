import type { ConversationPreview } from '../../../shared/bridge/conversations.ts';
import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';
import type { Translate } from '../../../shared/translate.ts';
import { formatShortDate } from '../kit/dates/dateFormatting.ts';
import { groupItemsByDate } from '../kit/dates/dateGrouping.ts';

export type ConversationListRow = { key: string } & (
  | { label: string }
  | { conversation: ConversationPreview }
);

export const buildConversationRows = (
  conversations: readonly ConversationPreview[],
  t: Translate,
): ConversationListRow[] =>
  groupItemsByDate(conversations, ({ updated_at }) => updated_at, t).flatMap(({ label, items }) => [
    { key: label, label },
    ...items.map((conversation) => ({ key: String(conversation.id), conversation })),
  ]);

export function formatCompactAge(timestamp: string, t: Translate, locale?: string, now = Date.now()): string {
  const date = parseDbTimestamp(timestamp);
  if (!date) return '';
  const minutes = Math.floor((now - date.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  // Some languages have a word before the figure
  if (minutes < 1) return t('notes.list.minutesAgo', { count: 1 }).replace('1', '<1');
  if (hours < 1) return t('notes.list.minutesAgo', { count: minutes });
  if (days < 1) return t('notes.list.hoursAgo', { count: hours });
  return days < 7 ? t('notes.list.daysAgo', { count: days }) : formatShortDate(timestamp, locale);
}

/** The one before or after the open one, round the ends. */
export function neighbourOf(
  ids: readonly number[],
  activeId: number | null,
  step: 1 | -1,
): number | undefined {
  const index = activeId === null ? -1 : ids.indexOf(activeId);
  if (index < 0) return ids.at(step > 0 ? 0 : -1);
  return ids.at((index + step) % ids.length);
}
