import type { CalendarEvent } from '../../shared/bridge/calendarRecords.ts';
import { parseEventTime } from '../../shared/calendar/eventTime.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { parseDayKey, startOfDay } from '../../shared/home/index.ts';
import { localDateKey } from '../../shared/insights/analytics.ts';
import type { Translate } from '../../shared/translate.ts';
import { formatDate } from '../ui/kit/dates/dateFormatting.ts';

const MOST_DAYS = 5;
const EVENING_HOUR = 17;

/** Today comes first, also without events. A meeting that runs on from yesterday is today's; one that is over is gone. */
export function groupUpcomingByDay(events: readonly CalendarEvent[], now: Date) {
  const days = groupBy(events, ({ start_time, end_time }) => {
    const [start, end] = [parseEventTime(start_time, true), parseEventTime(end_time, true)];
    const isOver = end !== null && end < now.getTime();
    return start === null || isOver ? '' : localDateKey(new Date(Math.max(start, now.getTime())));
  });
  days.delete('');
  const keys = days.size > 0 ? [...new Set([localDateKey(now), ...days.keys()])] : [];
  return keys.slice(0, MOST_DAYS).map((key) => ({ key, items: days.get(key) ?? [] }));
}

export function upcomingDayHeading(key: string, now: Date, t: Translate, locale: string) {
  const format = (options: Intl.DateTimeFormatOptions) => formatDate(parseDayKey(key), locale, options);
  const detail = format({ weekday: 'short', month: 'short', day: 'numeric' });
  if (key === localDateKey(now)) {
    const isEvening = now.getHours() >= EVENING_HOUR;
    return {
      title: t(isEvening ? 'home.upcoming.tonight' : 'controlPanel.history.dateGroups.today'),
      detail,
    };
  }
  if (key === localDateKey(startOfDay(now, 1))) return { title: t('upcoming.tomorrow'), detail };
  return { title: format({ weekday: 'long' }), detail: format({ month: 'short', day: 'numeric' }) };
}
