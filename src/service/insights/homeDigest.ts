import type { CalendarEvent } from '../../shared/bridge/calendarRecords.ts';
import type { HomeDay, HomeDigest, HomeDigestRequest, HomeNote } from '../../shared/bridge/home.ts';
import { clamp } from '../../shared/clamp.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { startOfDay, startOfWeek } from '../../shared/home/days.ts';
import { MONDAY } from '../../shared/home/formats.ts';
import { localDateKey } from '../../shared/insights/analytics.ts';
import { type AnalyticsDay, dateKeysBetween } from '../../shared/insights/analyticsSummary.ts';
import { sumOf } from '../../shared/sumOf.ts';
import { mapInTurns } from '../core/inTurns.ts';
import { withoutTwins } from '../storage/calendars/eventCopies.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import type { NoteCache } from '../transcripts/noteCache.ts';
import { clip } from '../transcripts/previews.ts';
import { HOME_NOTE_COLUMNS, type HomeNoteRow, toHomeNote } from './homeNotes.ts';
import { IS_RECORDED, madeAround, RECORDED_AT } from './recordedNotes.ts';

export interface DigestSources {
  database: DatabaseManager;
  noteCache: NoteCache;
}

const TICK_PREVIEW_CHARS = 90;
const NOTES_LIMIT = { usual: 20, most: 500 };

const RECORDED_NOTES = `SELECT ${HOME_NOTE_COLUMNS} FROM notes WHERE ${IS_RECORDED}`;
const NEWEST_FIRST = `ORDER BY ${RECORDED_AT} DESC, id DESC`;

const wholeNumber = (given: unknown, otherwise: number): number =>
  Number.isFinite(Number(given ?? otherwise)) ? Math.trunc(Number(given ?? otherwise)) : otherwise;

function homeDay(date: string, dictated: AnalyticsDay | undefined, notes: readonly HomeNote[] = []): HomeDay {
  const meetings = notes.filter(({ noteType }) => noteType === 'meeting').length;
  return {
    date,
    words: dictated?.words ?? 0,
    orvanes: dictated?.dictations ?? 0,
    spokenMs: dictated?.spokenDurationMs ?? 0,
    coveredWords: dictated?.coveredWords ?? 0,
    meetings,
    recordings: notes.length - meetings,
    meetingMs: sumOf(notes, ({ durationMs }) => durationMs),
  };
}

function eventsOfDay(database: DatabaseManager, day: Date): CalendarEvent[] {
  const events = database.sql<CalendarEvent>(`
    SELECT * FROM calendar_events
    WHERE is_all_day = 0 AND status IN ('confirmed', 'tentative') AND self_response_status IS NOT 'declined'
      AND datetime(end_time) > datetime(?) AND datetime(start_time) < datetime(?)
    ORDER BY datetime(start_time)`);
  return withoutTwins(events.all(startOfDay(day).toISOString(), startOfDay(day, 1).toISOString()));
}

const hasDictated = (database: DatabaseManager): boolean =>
  database
    .sql(`
      SELECT EXISTS (SELECT 1 FROM analytics_events WHERE deleted_at IS NULL)
        OR EXISTS (SELECT 1 FROM transcriptions WHERE deleted_at IS NULL)`)
    .pluck()
    .get() === 1;

export async function buildHomeDigest(
  { database, noteCache }: DigestSources,
  request: HomeDigestRequest,
  now = new Date(),
): Promise<HomeDigest> {
  const weekStartsOn = clamp(wholeNumber(request.weekStartsOn, MONDAY), 0, 6);
  const limit = clamp(wholeNumber(request.notesLimit, NOTES_LIMIT.usual), 1, NOTES_LIMIT.most);
  const readNotes = (rest: string, ...values: unknown[]) =>
    mapInTurns(database.sql<HomeNoteRow>(`${RECORDED_NOTES} ${rest}`).all(...values), (row) =>
      toHomeNote(row, noteCache),
    );

  const today = localDateKey(now);
  const weekStart = startOfWeek(now, weekStartsOn);
  const dates = dateKeysBetween(weekStart, startOfDay(weekStart, 6));
  const recent = await readNotes(`${NEWEST_FIRST} LIMIT ?`, limit + 1);
  const notesByDay = groupBy(
    await readNotes(
      `AND ${RECORDED_AT} BETWEEN ? AND ? ${NEWEST_FIRST}`,
      ...madeAround(weekStart, startOfDay(weekStart, 7)),
    ),
    ({ startedAt }) => startedAt && localDateKey(new Date(startedAt)),
  );
  const dictated = new Map(database.counters.getDays(dates[0], dates.at(-1)).map((day) => [day.date, day]));
  return {
    generatedAt: now.toISOString(),
    today,
    weekStartsOn,
    days: dates.map((date) => homeDay(date, dictated.get(date), notesByDay.get(date))),
    ticks: database.counters
      .getDictationsOf(today, 2 * TICK_PREVIEW_CHARS)
      .map(({ text, ...tick }) => ({ ...tick, preview: clip(text, TICK_PREVIEW_CHARS) })),
    notes: recent.slice(0, limit),
    hasMoreNotes: recent.length > limit,
    todayNotes: notesByDay.get(today) ?? [],
    events: eventsOfDay(database, now),
    hasAnyActivity: recent.length > 0 || hasDictated(database),
  };
}
