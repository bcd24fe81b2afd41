import type { CalendarEvent } from '../bridge/calendarRecords.ts';
import { fieldsOf, parseJson, recordsOf, textOf } from '../looseJson.ts';

/** As the calendar gave it: whoever opens it checks its scheme. */
export function getMeetingJoinUrl(
  event: Pick<CalendarEvent, 'hangout_link' | 'conference_data'>,
): string | null {
  const videoLinks = recordsOf(fieldsOf(parseJson(event.conference_data ?? '')).entryPoints)
    .filter(({ entryPointType }) => entryPointType === 'video')
    .map(({ uri }) => uri);
  return [event.hangout_link, ...videoLinks].map((link) => textOf(link).trim()).find(Boolean) ?? null;
}
