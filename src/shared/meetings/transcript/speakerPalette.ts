import { YOU_SPEAKER_KEY } from './segmentFields.ts';

export const SPEAKER_COLOR_COUNT = 8;

/** Names the theme's colour, so that it follows the theme. */
export function speakerColorVar(speaker: number | typeof YOU_SPEAKER_KEY): string {
  if (speaker === YOU_SPEAKER_KEY) return 'var(--color-speaker-you)';
  const index = Number.isFinite(speaker) ? Math.floor(speaker) : 0;
  const slot = ((index % SPEAKER_COLOR_COUNT) + SPEAKER_COLOR_COUNT) % SPEAKER_COLOR_COUNT;
  return `var(--color-speaker-${slot + 1})`;
}

/** The owner has a colour apart; the others take theirs in the order in which they first speak. */
export function assignSpeakerColors(
  speakerKeys: Iterable<string>,
  ownerKey: string = YOU_SPEAKER_KEY,
): Map<string, string> {
  let others = 0;
  return new Map(
    [...new Set(speakerKeys)].map((key) => [
      key,
      speakerColorVar(key === ownerKey ? YOU_SPEAKER_KEY : others++),
    ]),
  );
}
