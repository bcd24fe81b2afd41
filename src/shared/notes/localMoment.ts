import { sqliteDatetime } from './noteWhen.ts';

const DAY = { weekday: 'long', year: 'numeric', month: 'long', day: 'numeric' } as const;
const TIME = { hour: 'numeric', minute: '2-digit', timeZoneName: 'short' } as const;

/**
 * A stored time as a language model reads it: where the user lives, as it miscalculates offsets, and with the weekday, as it
 * otherwise takes "by Friday" for this week's.
 */
export function localMoment(stored: string | null | undefined, form: 'day' | 'time' = 'time'): string {
  const utc = sqliteDatetime(stored);
  if (!utc) return stored ?? '';
  const date = new Date(`${utc.replace(' ', 'T')}Z`);
  return date.toLocaleString('en', form === 'day' ? DAY : { ...DAY, ...TIME });
}
