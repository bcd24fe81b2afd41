/** A calendar of the system mirrors accounts that are also read directly, so one meeting can be stored twice. */
const PROVIDER_RANK_SQL = "CASE provider WHEN 'apple' THEN 0 WHEN 'fantastical' THEN 1 ELSE 2 END";

/**
 * SQL for the events that satisfy `where`, in order of their start. A mirrored one stays only when no better copy of
 * the same time and title is there; events that were read directly always stay. Providers write instants in several
 * forms, hence `datetime`.
 */
export const dedupedEventsQuery = (where: string): string => `
  SELECT event.* FROM calendar_events event JOIN (
    SELECT id, rank, MAX(rank) OVER (
      PARTITION BY datetime(start_time), datetime(end_time), COALESCE(summary, '')) AS best
    FROM (SELECT *, ${PROVIDER_RANK_SQL} AS rank FROM calendar_events WHERE ${where})
  ) copy ON copy.id = event.id
  WHERE rank = 2 OR rank = best
  ORDER BY datetime(start_time)`;

/** SQL for the events of calendars that the user wants read. */
export const SELECTED_CALENDAR_EVENT_FILTER = `(
  provider = 'google' AND calendar_id IN (SELECT id FROM google_calendars WHERE is_selected = 1)
  OR provider = 'microsoft' AND calendar_id IN (SELECT id FROM microsoft_calendars WHERE is_selected = 1)
  OR provider = 'apple' AND calendar_id IN (SELECT id FROM apple_calendars)
  OR provider = 'fantastical')`;
