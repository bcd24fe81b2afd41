/** How long a deleted note can be brought back. */
export const NOTE_TRASH_DAYS = 30;

const DAY = 86_400_000;
const MAX_NOTE_IDS = 10_000;

interface TrashCountdown {
  /** In calendar days of the user's own time zone. */
  daysAgo: number;
  daysLeft: number;
}

const midnightBefore = (time: number): number => new Date(time).setHours(0, 0, 0, 0);

/** Takes times in epoch milliseconds. A note whose time cannot be read shows as deleted just now. */
export function trashCountdown(
  deletedAtMs: number,
  nowMs: number,
  retentionDays = NOTE_TRASH_DAYS,
): TrashCountdown {
  if (!Number.isFinite(deletedAtMs) || !Number.isFinite(nowMs))
    return { daysAgo: 0, daysLeft: retentionDays };
  // A day on which the clocks change has 23 or 25 hours.
  const daysAgo = Math.round((midnightBefore(nowMs) - midnightBefore(deletedAtMs)) / DAY);
  const daysLeft = Math.ceil((deletedAtMs - nowMs) / DAY) + retentionDays;
  return { daysAgo: Math.max(daysAgo, 0), daysLeft: Math.min(Math.max(daysLeft, 0), retentionDays) };
}

/** The note ids in what a window sent, each once. */
export function sanitizeNoteIds(value: unknown, max = MAX_NOTE_IDS): number[] {
  const ids = new Set<number>();
  for (const id of Array.isArray(value) ? value : []) {
    if (ids.size >= max) break;
    if (Number.isSafeInteger(id) && id > 0) ids.add(id);
  }
  return [...ids];
}
