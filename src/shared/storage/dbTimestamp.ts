// SQLite writes its times in UTC without saying so: "2024-03-05 14:07:09". A general date reader would take such a
// text for local time, so every time of the database is read here, on both sides.

const zone = /(?:Z|[+-]\d{2}:?\d{2})$/i;
const dateTime = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})$/i;

/** Whether a text names its zone, as instants do that were captured when something happened. */
export function hasExplicitTimeZone(value: unknown): boolean {
  return typeof value === 'string' && zone.test(value.trim());
}

/** Null when there is no date to read: callers never guess one. */
export function parseDbTimestamp(value: unknown): Date | null {
  if (typeof value !== 'string') return null;
  const text = value.trim().replace(' ', 'T') + (hasExplicitTimeZone(value) ? '' : 'Z');
  const instant = dateTime.test(text) ? new Date(text) : null;
  return instant && !Number.isNaN(instant.getTime()) ? instant : null;
}

/** The stored form of an exact instant. The blank in place of the "T" keeps it in order with SQLite's own times. */
export function toDbTimestamp(value: unknown): string | null {
  return parseDbTimestamp(value)?.toISOString().replace('T', ' ') ?? null;
}

/** As SQLite writes its own times: UTC, to the second, without a zone. */
export const toSqliteTime = (instant: Date): string => instant.toISOString().slice(0, 19).replace('T', ' ');
