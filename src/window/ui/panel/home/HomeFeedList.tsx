import { useDeferredValue, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { HomeDigest } from '../../../../shared/bridge/home.ts';
import {
  buildActivityFeed,
  formatClockTime,
  formatUnits,
  groupFeedByDay,
  MINUTE_MS,
  parseDayKey,
} from '../../../../shared/home/index.ts';
import {
  HISTORY_PAGE,
  loadTranscriptionHistory,
  useTranscriptionHistory,
} from '../../../home/transcriptionHistoryStore.ts';
import { useLabelLinksForNotes } from '../../../labels/labelStore.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { formatDateGroup } from '../../kit/dates/dateFormatting.ts';
import { DictationItem } from './DictationItem.tsx';
import { HomeNoteItem } from './HomeNoteItem.tsx';
import { CARD, dotted, SMALL_PRINT } from './parts.tsx';
import type { FeedChoices } from './useFeedChoices.ts';
import type { HistoryActions } from './useHistoryActions.ts';

export interface FeedProps {
  digest: HomeDigest | null;
  now: Date;
  choices: FeedChoices;
  onMoreNotes(): void;
}

/** More than a window shows without scrolling. */
const FIRST_ROWS = 10;
const COUNTED = ['orvanes', 'meetings', 'recordings'] as const;

export function HomeFeedList({
  digest,
  now,
  choices,
  onMoreNotes,
  actions,
}: FeedProps & { actions: HistoryActions }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { transcriptions: history, mayHaveMore, isLoading } = useTranscriptionHistory();
  const { filter, lastSeenAt, highlightedId } = choices;
  const { items, groups, hasMore, newest } = useMemo(() => {
    const sources = { history, notes: digest?.notes ?? [] };
    const feed = buildActivityFeed({
      ...sources,
      filter,
      dictationsMayHaveMore: mayHaveMore,
      notesMayHaveMore: digest?.hasMoreNotes,
    });
    return {
      ...feed,
      groups: groupFeedByDay(feed.items),
      newest: buildActivityFeed({ ...sources, filter: 'all' }).items[0],
    };
  }, [history, digest, filter, mayHaveMore]);
  // The first rows are painted before the others are made
  const isWhole = useDeferredValue(true, false);
  const oldestShown = isWhole ? 0 : (items[FIRST_ROWS]?.at ?? 0);
  const isShown = (entry?: { at: number }) => entry !== undefined && entry.at >= oldestShown;
  const links = useLabelLinksForNotes(digest?.notes.map(({ id }) => id) ?? []);
  const newKey = newest && lastSeenAt > 0 && newest.at > lastSeenAt ? newest.key : null;

  // The page's clock can be half a minute behind a dictation that has just come
  const timeOf = (at: number) =>
    Math.abs(now.getTime() - at) < MINUTE_MS ? t('home.list.justNow') : formatClockTime(at, locale);
  function showMore(): void {
    if (digest?.hasMoreNotes) onMoreNotes();
    if (!mayHaveMore) return;
    loadTranscriptionHistory({ limit: history.length + HISTORY_PAGE }).catch((error) =>
      console.error('Loading more transcriptions failed:', error),
    );
  }

  return (
    <div className={`${CARD} divide-y divide-border-subtle overflow-clip`}>
      {groups.length === 0 && (
        <p className={`p-8 text-center ${SMALL_PRINT}`}>
          {t(filter === 'meetings' ? 'home.list.noMeetings' : 'home.list.noDictations')}
        </p>
      )}
      {groups
        .filter((group) => isShown(group.items[0]))
        .map((group) => (
          <div key={group.date}>
            <div className="flex items-baseline justify-between gap-3 px-4 py-2.5">
              <h3 className="font-medium text-[13px]">
                {formatDateGroup(parseDayKey(group.date), t, locale)}
              </h3>
              <p className={SMALL_PRINT}>
                {dotted(
                  ...COUNTED.map((unit) => group[unit] > 0 && formatUnits(unit, group[unit], t, locale)),
                )}
              </p>
            </div>
            <ul>
              {group.items
                .filter(isShown)
                .map((entry) =>
                  entry.kind === 'note' ? (
                    <HomeNoteItem
                      key={entry.key}
                      note={entry.note}
                      time={timeOf(entry.at)}
                      links={links[entry.note.id]}
                    />
                  ) : (
                    <DictationItem
                      key={entry.key}
                      item={entry.item}
                      actions={actions}
                      time={timeOf(entry.at)}
                      isNew={entry.key === newKey}
                      highlighted={entry.item.id === highlightedId}
                    />
                  ),
                )}
            </ul>
          </div>
        ))}
      {hasMore && (
        <div className="p-2 text-center">
          <Button variant="ghost" size="sm" disabled={isLoading} onClick={showMore}>
            {t('home.list.showMore')}
          </Button>
        </div>
      )}
    </div>
  );
}
