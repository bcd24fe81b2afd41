import type { TranscriptionItem } from '../bridge/history.ts';
import type { HomeNote } from '../bridge/home.ts';
import { groupBy } from '../groupBy.ts';
import { localDateKey } from '../insights/analytics.ts';
import { parseDbTimestamp } from '../storage/dbTimestamp.ts';

export const HOME_FEED_FILTERS = ['all', 'dictation', 'meetings'] as const;
export type HomeFeedFilter = (typeof HOME_FEED_FILTERS)[number];

export type FeedEntry = { key: string; at: number } & (
  | { kind: 'dictation'; item: TranscriptionItem }
  | { kind: 'note'; note: HomeNote }
);

export interface FeedDayGroup {
  date: string;
  items: FeedEntry[];
  orvanes: number;
  meetings: number;
  recordings: number;
}

interface FeedSources {
  history: readonly TranscriptionItem[];
  notes: readonly HomeNote[];
  filter: HomeFeedFilter;
  dictationsMayHaveMore?: boolean;
  notesMayHaveMore?: boolean;
}

export const dictationKey = (id: number): string => `d:${id}`;

export const noteStartMs = ({ startedAt, createdAt }: HomeNote): number | undefined =>
  parseDbTimestamp(startedAt ?? createdAt)?.getTime();

function dictationEntry(item: TranscriptionItem): FeedEntry[] {
  const at = parseDbTimestamp(item.timestamp)?.getTime();
  return at === undefined ? [] : [{ kind: 'dictation', key: dictationKey(item.id), at, item }];
}

function noteEntry(note: HomeNote): FeedEntry[] {
  const at = noteStartMs(note);
  return at === undefined ? [] : [{ kind: 'note', key: `n:${note.id}`, at, note }];
}

/** Newest first. It ends where a source has entries that are not loaded yet, so that it never shows a gap. */
export function buildActivityFeed(given: FeedSources): { items: FeedEntry[]; hasMore: boolean } {
  const sources = [
    {
      hiddenBy: 'meetings',
      entries: given.history.flatMap(dictationEntry),
      more: given.dictationsMayHaveMore,
    },
    { hiddenBy: 'dictation', entries: given.notes.flatMap(noteEntry), more: given.notesMayHaveMore },
  ].filter(({ hiddenBy }) => hiddenBy !== given.filter);
  const cut = Math.max(
    ...sources
      .filter(({ more, entries }) => more && entries.length > 0)
      .map(({ entries }) => Math.min(...entries.map(({ at }) => at))),
  );
  const items = sources.flatMap(({ entries }) => entries).filter(({ at }) => at >= cut);
  return { items: items.sort((a, b) => b.at - a.at), hasMore: sources.some(({ more }) => more) };
}

export function groupFeedByDay(entries: readonly FeedEntry[]): FeedDayGroup[] {
  return [...groupBy(entries, ({ at }) => localDateKey(new Date(at)))].map(([date, items]) => {
    const notes = items.flatMap((entry) => (entry.kind === 'note' ? entry.note : []));
    const meetings = notes.filter(({ noteType }) => noteType === 'meeting').length;
    return {
      date,
      items,
      orvanes: items.length - notes.length,
      meetings,
      recordings: notes.length - meetings,
    };
  });
}

export function meetingChips({ chapters, openActions }: HomeNote) {
  const chips = [
    { kind: 'chapters', count: chapters },
    { kind: 'actions', count: openActions },
  ] as const;
  return chips.filter(({ count }) => count > 0);
}
