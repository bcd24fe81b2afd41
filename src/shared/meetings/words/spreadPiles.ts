import { FRAME_SECONDS, isAudible } from './loudness.ts';
import { type TimedWord, toMillisecond } from './timedWords.ts';

/** Nobody says so many words in one frame. */
const PILE_WORDS = 2;
const SHORTEST_WORD_SECONDS = 0.1;

/**
 * Whisper now and then tells the rest of a sentence in one moment, at the first word behind the pause. Whoever spoke
 * in that pause would cut the sentence in two. Its words are spread over the sound before it that has none.
 */
export function spreadPiles(words: readonly TimedWord[], levels: readonly number[]): TimedWord[] {
  const spread = [...words];
  for (let first = 0, end = 0; first < words.length; first = end) {
    const moment = words[first]?.start ?? 0;
    end = words.findIndex(({ start }, index) => index > first && start - moment >= FRAME_SECONDS / 2);
    if (end < 0) end = words.length;
    const count = end - first;
    const sound = audibleTimes(levels, words[first - 1]?.end ?? 0, moment);
    if (count < PILE_WORDS || sound.length * FRAME_SECONDS < count * SHORTEST_WORD_SECONDS) continue;
    const timeOf = (place: number) => sound[Math.floor((place * sound.length) / count)] ?? moment;
    for (const [place, word] of words.slice(first, end).entries()) {
      const start = timeOf(place);
      const next = place + 1 < count ? timeOf(place + 1) : (sound.at(-1) ?? start) + FRAME_SECONDS;
      spread[first + place] = { ...word, start, end: next };
    }
  }
  return spread;
}

/** Where each audible frame begins between these seconds. */
function audibleTimes(levels: readonly number[], from: number, to: number): number[] {
  const first = Math.ceil(from / FRAME_SECONDS);
  return levels
    .slice(first, Math.max(first, Math.floor(to / FRAME_SECONDS)))
    .flatMap((level, step) => (isAudible(level) ? toMillisecond((first + step) * FRAME_SECONDS) : []));
}
