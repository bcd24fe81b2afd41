import { clamp } from '../../../shared/clamp.ts';
import { isYouSegment } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { isEpochStamp } from '../../../shared/meetings/transcriptSegment.ts';
import { isStamp, parseSegments, wordsIn } from '../transcripts/previews.ts';
import { countFillers } from './fillers.ts';
import { collectCandidates, noSightings, type WordSightings } from './wordCandidates.ts';

export interface Talk {
  seconds: number;
  words: number;
}

export interface NoteTalk {
  /** The user's own talk by the start of its quarter of an hour: epoch milliseconds, or those since the note's start. */
  quarters: Map<number, Talk>;
  fillers: Map<string, number>;
  /** Of all speakers. */
  sightings: WordSightings;
}

const QUARTER_HOUR_MS = 900_000;
const SECONDS_PER_WORD = 0.4;
/** Anything longer is a gap in the timing, and no speech. */
const MAX_LINE_SECONDS = 120;

export function analyzeNote(transcript: string | null): NoteTalk {
  const note: NoteTalk = { quarters: new Map(), fillers: new Map(), sightings: noSightings() };
  for (const line of parseSegments(transcript) ?? []) {
    const { text, timestamp, endTimestamp } = line;
    if (!text) continue;
    collectCandidates(text, note.sightings);
    if (!isYouSegment(line) || !isStamp(timestamp)) continue;
    countFillers(text, note.fillers);
    const unitMs = isEpochStamp(timestamp) ? 1 : 1000;
    const words = wordsIn(text);
    const hasEnd = isStamp(endTimestamp) && endTimestamp >= timestamp;
    const seconds = hasEnd ? ((endTimestamp - timestamp) * unitMs) / 1000 : words * SECONDS_PER_WORD;
    // A rebuilt line can begin just before zero, which is not a quarter of an hour earlier
    const quarter = Math.floor((Math.max(0, timestamp) * unitMs) / QUARTER_HOUR_MS) * QUARTER_HOUR_MS;
    const before = note.quarters.get(quarter) ?? { seconds: 0, words: 0 };
    note.quarters.set(quarter, {
      seconds: before.seconds + clamp(seconds, 0, MAX_LINE_SECONDS),
      words: before.words + words,
    });
  }
  return note;
}
