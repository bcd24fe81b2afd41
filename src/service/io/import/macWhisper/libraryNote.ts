/*
 * Builds the note for one planned recording from what the library and the calendar know of it.
 * libraryNote picks a calendar event, lets that event's name compete with the recording's own
 * titles, and returns a record without storing it. The source of the winning title is kept among
 * the import details.
 */
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import type { TranscriptSegment } from '../../../../shared/bridge/meetingRecords.ts';
import { listOf, parseJson } from '../../../../shared/looseJson.ts';
import type { ImportedNote } from '../../../storage/notes/importedNotes.ts';
import { importIdentity, storedTimeOf } from '../importIdentity.ts';
import { largerFirst, type PlannedItem } from './libraryItem.ts';
import { cleanTitle } from './libraryValues.ts';

const MATCH_SHARE = 0.5;

export interface NoteFacts {
  events: readonly CalendarEvent[];
  segments: readonly TranscriptSegment[];
  fallbackTitle(item: PlannedItem): string;
}

const attendeesOf = (event: CalendarEvent | undefined) => listOf(parseJson(event?.attendees ?? ''));

/** A call that ran into the next slot does not take that slot's name. A file's date is not when it was recorded. */
export function matchCalendarEvent(
  { kind, startedAt, durationSeconds }: Pick<PlannedItem, 'kind' | 'startedAt' | 'durationSeconds'>,
  events: readonly CalendarEvent[],
): CalendarEvent | undefined {
  // At least one second, so a recording of unknown length can still share time with an event.
  const length = Math.max(1, durationSeconds) * 1000;
  const fits = ({ is_all_day, status, start_time, end_time }: CalendarEvent) => {
    const [start, end] = [Date.parse(start_time), Date.parse(end_time)];
    // Half of the shorter of the two has to be shared: a 60-minute recording and a 30-minute event
    // need 15 minutes. A time that does not parse gives NaN, which fails the comparisons below.
    const shared = Math.min(end, startedAt + length) - Math.max(start, startedAt);
    return (
      !is_all_day &&
      status !== 'cancelled' &&
      shared > 0 &&
      shared >= MATCH_SHARE * Math.min(length, end - start)
    );
  };
  // An event with attendees beats one without. Among equals the nearest start wins; the distance
  // is negated because larger figures come first.
  const likelierFirst = largerFirst((event: CalendarEvent) => [
    attendeesOf(event).length > 0,
    -Math.abs(Date.parse(event.start_time) - startedAt),
  ]);
  return kind === 'file' ? undefined : events.filter(fits).sort(likelierFirst)[0];
}

function resolveTitle(item: PlannedItem, event: CalendarEvent | undefined, { fallbackTitle }: NoteFacts) {
  // The first title that is not empty wins, with the calendar's ahead of the item's own. When
  // there is none, `from` becomes 'fallback' and `found` stays undefined.
  const [from = 'fallback', found] =
    Object.entries({ calendar: cleanTitle(event?.summary), ...item.titles }).find(([, title]) => title) ?? [];
  const title = found ?? fallbackTitle(item);
  // A title that the user chose is not recorded as an automatic one.
  return { title, autoTitle: from === 'user' ? null : title, from };
}

/** What a note says before the pass has heard its audio. */
export function libraryNote(item: PlannedItem, facts: NoteFacts): ImportedNote {
  const { key, kind, startedAt, appName, speakerNames } = item;
  const event = matchCalendarEvent(item, facts.events);
  const { from: titleFrom, ...titles } = resolveTitle(item, event, facts);
  const importedFrom = {
    source: 'macwhisper',
    key,
    kind,
    recordedAt: new Date(startedAt).toISOString(),
    titleFrom,
    ...(appName && { app: appName }),
    ...(speakerNames.length > 0 && { speakerNames }),
  };
  return {
    ...importIdentity('macwhisper', key),
    ...titles,
    noteType: kind === 'meeting' ? 'meeting' : 'personal',
    transcript: facts.segments.length > 0 ? JSON.stringify(facts.segments) : null,
    participants: attendeesOf(event).length > 0 ? event?.attendees : null,
    calendarEventId: event?.id ?? null,
    audioDurationSeconds: item.durationSeconds || null,
    createdAt: storedTimeOf(startedAt),
    transcriptMeta: { importedFrom },
  };
}
