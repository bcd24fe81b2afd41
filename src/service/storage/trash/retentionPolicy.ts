import { parseDbTimestamp } from '../../../shared/storage/dbTimestamp.ts';

const DAY_MS = 86_400_000;
const MAX_RETENTION_DAYS = 3650;

export interface SharedNote {
  id: number;
  /** Rows that a sync wrote may hold epoch milliseconds. */
  created_at: string | number | null;
  updated_at: string | number | null;
}

/** How long a team keeps its shared notes. Null, and for anything but whole days: for ever. */
export function normalizeRetentionDays(value: unknown): number | null {
  const days = Number.isInteger(value) ? (value as number) : 0;
  return days >= 1 && days <= MAX_RETENTION_DAYS ? days : null;
}

const instantOf = (time: string | number | null): number | null =>
  typeof time === 'number' ? time : (parseDbTimestamp(time)?.getTime() ?? null);

/** The ids of the notes that nobody changed for longer than that. One without a readable time stays. */
export function notesToExpire(notes: readonly SharedNote[], retentionDays: unknown, now: number): number[] {
  const days = normalizeRetentionDays(retentionDays);
  if (days === null) return [];
  const cutoff = now - days * DAY_MS;
  return notes
    .filter(({ created_at, updated_at }) => (instantOf(updated_at) ?? instantOf(created_at) ?? now) < cutoff)
    .map(({ id }) => id);
}
