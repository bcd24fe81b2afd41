import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HomeDigest } from '../../../../shared/bridge/home.ts';
import {
  buildActivityFeed,
  dictationKey,
  type FeedDayGroup,
  type FeedEntry,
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
import { followRowKeys } from '../../kit/keys/rowKeys.ts';
import { VirtualRows } from '../../kit/scrolling/VirtualRows.tsx';
import { DictationItem } from './DictationItem.tsx';
import { dotted } from './dotted.ts';
import { HomeNoteItem } from './HomeNoteItem.tsx';
import type { FeedChoices } from './useFeedChoices.ts';
import type { HistoryActions } from './useHistoryActions.ts';

export interface FeedProps {
  digest: HomeDigest | null;
  now: Date;
  choices: FeedChoices;
  onMoreNotes(): void;
}

interface FeedRow {
  key: string;
  entry: FeedEntry;
  /** Only of a day's first row, which bears its heading. */
  day: FeedDayGroup | null;
}

/** Guesses, in pixels. */
const HEADING_HEIGHT = 41;
const ROW_HEIGHT = 99;
const heightOf = ({ day }: FeedRow): number => (day ? HEADING_HEIGHT : 0) + ROW_HEIGHT;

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
  const [used, setUsed] = useState<ReadonlySet<string>>(new Set());
  const { rows, hasMore, newest, lastDay } = useMemo(() => {
    const sources = { history, notes: digest?.notes ?? [] };
    const feed = buildActivityFeed({
      ...sources,
      filter,
      dictationsMayHaveMore: mayHaveMore,
      notesMayHaveMore: digest?.hasMoreNotes,
    });
    const days = groupFeedByDay(feed.items);
    return {
      ...feed,
      lastDay: days.at(-1),
      rows: days.flatMap<FeedRow>((day) =>
        day.items.map((entry, index) => ({ key: entry.key, entry, day: index === 0 ? day : null })),
      ),
      newest: buildActivityFeed({ ...sources, filter: 'all' }).items[0],
    };
  }, [history, digest, filter, mayHaveMore]);
  const links = useLabelLinksForNotes(digest?.notes.map(({ id }) => id) ?? []);
  const chosen = rows.find(({ key }) => highlightedId !== undefined && key === dictationKey(highlightedId));
  const newKey = newest && lastSeenAt > 0 && newest.at > lastSeenAt ? newest.key : null;

  // The page's clock can be half a minute behind a dictation that has just come
  const timeOf = (at: number) =>
    Math.abs(now.getTime() - at) < MINUTE_MS ? t('home.list.justNow') : formatClockTime(at, locale);
  /** Only what has been drawn has its true height, and so lets the page scroll to the right place. */
  const leadsToChosen = ({ entry }: FeedRow) => chosen !== undefined && entry.at >= chosen.entry.at;
  /** A row that was used may have its original open, or a retry under way. */
  const mustStay = (row: FeedRow) => used.has(row.key) || leadsToChosen(row);
  /** The last day goes on in what is not loaded yet. */
  const countsOf = (day: FeedDayGroup) =>
    hasMore && day === lastDay ? digest?.days.find(({ date }) => date === day.date) : day;
  const noteUse = (key: string) => used.has(key) || setUsed(new Set(used).add(key));
  function showMore(): void {
    if (digest?.hasMoreNotes) onMoreNotes();
    if (!mayHaveMore) return;
    loadTranscriptionHistory({ limit: history.length + HISTORY_PAGE }).catch((error) =>
      console.error('Loading more transcriptions failed:', error),
    );
  }

  return (
    <div className="page-card divide-y divide-border-subtle overflow-clip">
      {rows.length === 0 ? (
        <p className="p-8 text-center kit-note">
          {t(filter === 'meetings' ? 'home.list.noMeetings' : 'home.list.noDictations')}
        </p>
      ) : (
        <VirtualRows
          role="list"
          className="-mt-px"
          rows={rows}
          heightOf={heightOf}
          measured
          keep={mustStay}
          onKeyDown={(event) => followRowKeys(event, 'li')}
        >
          {({ key, entry, day }) => (
            <li onFocus={() => noteUse(key)}>
              {day && (
                <div className="flex items-baseline justify-between gap-3 border-border-subtle border-t px-4 py-2.5">
                  <h3 className="font-medium text-[13px]">
                    {formatDateGroup(parseDayKey(day.date), t, locale)}
                  </h3>
                  <p className="kit-note">
                    {dotted(
                      ...COUNTED.map((unit) => {
                        const count = day[unit] > 0 && countsOf(day)?.[unit];
                        return count ? formatUnits(unit, count, t, locale) : false;
                      }),
                    )}
                  </p>
                </div>
              )}
              {entry.kind === 'note' ? (
                <HomeNoteItem note={entry.note} time={timeOf(entry.at)} links={links[entry.note.id]} />
              ) : (
                <DictationItem
                  item={entry.item}
                  actions={actions}
                  time={timeOf(entry.at)}
                  isNew={entry.key === newKey}
                  highlighted={entry.item.id === highlightedId}
                />
              )}
            </li>
          )}
        </VirtualRows>
      )}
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
