import { clamp } from '../../shared/clamp.ts';
import { countSpokenWords } from '../../shared/insights/analytics.ts';
import { isNumber } from '../../shared/looseJson.ts';
import {
  isEpochStamp,
  type StoredTranscriptSegment,
} from '../../shared/meetings/transcript/segmentFields.ts';
import { isYouSegment } from '../../shared/meetings/transcript/transcriptTurns.ts';
import { parseSegments } from '../transcripts/previews.ts';
import { languageOf, type SpokenLanguage } from '../transcripts/spokenLanguage.ts';
import { analyzeVoices, type TranscriptAnalysis } from '../transcripts/voices.ts';
import { countFillers } from './fillers.ts';
import { collectCandidates, type WordSightings } from './wordCandidates.ts';

export interface Talk {
  seconds: number;
  words: number;
}

/** All that Insights wants of one transcript. The words are those of all speakers. */
export interface NoteTalk extends WordSightings, Pick<TranscriptAnalysis, 'voices' | 'spanSeconds'> {
  /** The user's own talk by the start of its quarter of an hour: epoch milliseconds, or those since the note's start. */
  quarters: Array<[start: number, talk: Talk]>;
  fillers: Array<[phrase: string, count: number]>;
}

const QUARTER_HOUR_MS = 900_000;
const SECONDS_PER_WORD = 0.4;
/** Anything longer is a gap in the timing, and no speech. */
const MAX_LINE_SECONDS = 120;

function ownTalkIn(
  lines: readonly StoredTranscriptSegment[],
  language: SpokenLanguage,
): Pick<NoteTalk, 'quarters' | 'fillers'> {
  const [quarters, fillers] = [new Map<number, Talk>(), new Map<string, number>()];
  for (const { text, timestamp, endTimestamp } of lines.filter(isYouSegment)) {
    if (!text || !isNumber(timestamp)) continue;
    countFillers(text, language, fillers);
    const unitMs = isEpochStamp(timestamp) ? 1 : 1000;
    const words = countSpokenWords(text);
    const hasEnd = isNumber(endTimestamp) && endTimestamp >= timestamp;
    const seconds = hasEnd ? ((endTimestamp - timestamp) * unitMs) / 1000 : words * SECONDS_PER_WORD;
    // A rebuilt line can begin just before zero, which is not a quarter of an hour earlier
    const quarter = Math.floor((Math.max(0, timestamp) * unitMs) / QUARTER_HOUR_MS) * QUARTER_HOUR_MS;
    const before = quarters.get(quarter) ?? { seconds: 0, words: 0 };
    quarters.set(quarter, {
      seconds: before.seconds + clamp(seconds, 0, MAX_LINE_SECONDS),
      words: before.words + words,
    });
  }
  return { quarters: [...quarters], fillers: [...fillers] };
}

/** In steps, as a day's recording takes too long for one. */
export async function analyzeNote(
  transcript: string | null,
  endStep: () => Promise<void>,
): Promise<NoteTalk> {
  const lines = parseSegments(transcript) ?? [];
  const language = languageOf(lines.map(({ text }) => text).join('\n'));
  await endStep();
  const { voices, spanSeconds } = analyzeVoices(lines);
  await endStep();
  const ownTalk = ownTalkIn(lines, language);
  await endStep();
  return { voices, spanSeconds, ...ownTalk, ...collectCandidates(lines, language) };
}
