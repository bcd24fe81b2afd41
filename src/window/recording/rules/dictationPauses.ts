// Levels are the loudness of one frame of 50 milliseconds after the other, of samples with 16 bits.

const FRAMES_A_SECOND = 20;
/** On shorter pieces the recogniser makes more mistakes. */
const SHORTEST_PIECE = 15 * FRAMES_A_SECOND;
/** Longer than most gaps between two words. */
const PAUSE = 0.4 * FRAMES_A_SECOND;
/** Who speaks on and on makes shorter ones, and would wait for all of it at the end. */
const LONG_PIECE = 25 * FRAMES_A_SECOND;
const SHORT_PAUSE = 0.25 * FRAMES_A_SECOND;
const SILENCE = 0.002 * 32_768;

export const levelOf = (frame: Int16Array): number =>
  Math.sqrt(frame.reduce((sum, sample) => sum + sample * sample, 0) / frame.length);

/** Whether a dictation may be cut here: it is long enough, and a pause has come, however loud the room is. */
export function endsInPause(levels: readonly number[]): boolean {
  if (levels.length < SHORTEST_PIECE) return false;
  const sorted = levels.toSorted((one, other) => one - other);
  const levelAt = (share: number) => sorted[Math.floor(share * sorted.length)] ?? 0;
  // What is silence beside a voice is a word of somebody who whispers
  const silence = Math.min(SILENCE, levelAt(0.9) / 16);
  const quiet = Math.max(silence, Math.min(2 * levelAt(0.1), levelAt(0.9) / 4));
  const pause = levels.length < LONG_PIECE ? PAUSE : SHORT_PAUSE;
  return levels.slice(-pause).every((level) => level <= quiet);
}

/** What of the pause begins the next piece, in frames. */
export const HALF_PAUSE = PAUSE / 2;
