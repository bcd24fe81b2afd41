import { MAX_SPEAKER_COUNT } from './constants.ts';

/** A count includes the user. Another device may have stored anything: what is no count reads as none. */
export function normalizeStoredSpeakerCount(stored: unknown): number | null {
  const count = Number(stored);
  return Number.isInteger(count) && count >= 1 ? Math.min(count, MAX_SPEAKER_COUNT) : null;
}

/** How many voices the call carries in a meeting of this many people: the user is on the microphone. */
export const otherSpeakerCount = (total: number): number =>
  Math.max(1, Math.min(total, MAX_SPEAKER_COUNT) - 1);
