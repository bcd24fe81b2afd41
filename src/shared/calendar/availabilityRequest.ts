// What a question for free time may hold. The assistant's tool advertises these bounds, and both sides enforce them.

export const AVAILABILITY_OPTIONS = {
  minimumSlotMinutes: { minimum: 5, maximum: 480, default: 30 },
  bufferMinutes: { minimum: 0, maximum: 120, default: 0 },
  maxResults: { minimum: 1, maximum: 20, default: 10 },
} as const;

/** They depend on the clock or on the connections, so a model may hear them and ask again. */
export const USER_CORRECTABLE_ERRORS = {
  startTooFarInPast: 'start cannot be more than 5 minutes in the past',
  endBeyondHorizon: 'end plus buffer cannot extend beyond 31 local calendar days from now',
  endNotAfterNow: 'end must be after the current time',
  noCalendarConnected: 'No calendar is connected',
} as const;

const RFC_3339 = /^(\d{4}-\d\d-\d\d)T([01]\d|2[0-3]):[0-5]\d:[0-5]\d(\.\d+)?(Z|[+-]([01]\d|2[0-3]):[0-5]\d)$/;

export function isExplicitOffsetRfc3339(value: unknown): value is string {
  const day = typeof value === 'string' ? RFC_3339.exec(value)?.[1] : undefined;
  // The 30th of February is read as a day in March.
  return day !== undefined && new Date(day).toJSON()?.startsWith(day) === true;
}
