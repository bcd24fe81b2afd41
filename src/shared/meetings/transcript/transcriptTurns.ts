import { countSpokenWords } from '../../insights/analytics.ts';
import { isAcknowledgementOnly } from './acknowledgements.ts';
import { cleanTranscriptText } from './cleanTranscriptText.ts';
import {
  isTranscriptSpeakerLocked,
  type MeetingTrackKind,
  type StoredTranscriptSegment,
  type TranscriptSegment,
  YOU_SPEAKER_KEY,
} from './segmentFields.ts';
import { type TimedSegment, toTimeline } from './timeline.ts';
import { resolveSegmentSpeakerName, type SpeakerMappings } from './transcriptSegments.ts';

export type TranscriptMode = 'clean' | 'verbatim';

/** A run of one speaker's lines. Times are seconds. */
export interface TranscriptTurn {
  /** That of its first shown line. */
  id: string;
  speakerKey: string;
  speakerId?: string;
  source: MeetingTrackKind;
  isYou: boolean;
  start: number;
  end: number;
  /** What the view shows. */
  text: string;
  verbatimText: string;
  /** Every line it stands for, those that show nothing too. */
  segmentIds: string[];
  /** A short reply that doesn't take the floor. */
  backchannel: boolean;
}

interface TurnOptions {
  mode: TranscriptMode;
  originEpochMs?: number | null;
  speakerMappings?: SpeakerMappings | null;
  /** In a file of one voice nothing else parts what is said, and each turn has one time to play it from. */
  longestSeconds?: number | undefined;
}

const MAX_TURN_GAP_SECONDS = 8;
const MAX_TURN_SECONDS = 90;
const BACKCHANNEL_MAX_WORDS = 4;
const BACKCHANNEL_MAX_SECONDS = 2.5;

/** A microphone line with a speaker id of its own is another person in the room, and so is one that the user gave to somebody. */
export const isYouSegment = (segment: Partial<StoredTranscriptSegment>): boolean =>
  (segment.speaker === YOU_SPEAKER_KEY || (segment.source === 'mic' && !segment.speaker)) &&
  !(segment.speakerName && isTranscriptSpeakerLocked(segment));

/** One text for each person: two ids that were given one name are one speaker. */
export function speakerKeyOf(segment: StoredTranscriptSegment, mappings?: SpeakerMappings | null): string {
  if (isYouSegment(segment)) return YOU_SPEAKER_KEY;
  const name = resolveSegmentSpeakerName(segment, mappings);
  if (name) return `name:${name.toLowerCase()}`;
  return segment.speaker ? `id:${segment.speaker}` : `src:${segment.source}`;
}

export const continuesTurn = (
  turn: Pick<TranscriptTurn, 'speakerKey' | 'start' | 'end'>,
  speakerKey: string,
  line: Pick<TimedSegment, 'start' | 'end'>,
  longestSeconds = MAX_TURN_SECONDS,
): boolean =>
  turn.speakerKey === speakerKey &&
  line.start - turn.end < MAX_TURN_GAP_SECONDS &&
  line.end - turn.start <= longestSeconds;

const openTurn = (
  line: TimedSegment,
  speakerKey: string,
  text: string,
  verbatimText: string,
): TranscriptTurn => ({
  id: line.id,
  speakerKey,
  ...(line.speaker ? { speakerId: line.speaker } : {}),
  source: line.source,
  isYou: speakerKey === YOU_SPEAKER_KEY,
  start: line.start,
  end: line.end,
  text,
  verbatimText,
  segmentIds: [line.id],
  backchannel: false,
});

function groupIntoTurns(lines: readonly TimedSegment[], options: TurnOptions): TranscriptTurn[] {
  const turns: TranscriptTurn[] = [];
  const idsBeforeFirstTurn: string[] = [];
  for (const line of lines) {
    const last = turns.at(-1);
    const text = line.text?.trim() ?? '';
    const speakerKey = speakerKeyOf(line, options.speakerMappings);
    const shown = options.mode === 'clean' ? cleanTranscriptText(text) : text;
    if (!shown) {
      (last?.segmentIds ?? idsBeforeFirstTurn).push(line.id);
    } else if (last && continuesTurn(last, speakerKey, line, options.longestSeconds)) {
      last.verbatimText += ` ${text}`;
      last.segmentIds.push(line.id);
      last.end = Math.max(last.end, line.end);
    } else {
      turns.push(openTurn(line, speakerKey, shown, text));
    }
  }
  turns[0]?.segmentIds.unshift(...idsBeforeFirstTurn);
  return turns;
}

/** The beginning is enough to know a short turn, also in a script without spaces, where words have to be looked for. */
const wordsIn = ({ text }: TranscriptTurn): number => countSpokenWords(text.slice(0, 100));

function isBackchannel(turn: TranscriptTurn, before?: TranscriptTurn, after?: TranscriptTurn): boolean {
  if (wordsIn(turn) > BACKCHANNEL_MAX_WORDS) return false;
  if (isAcknowledgementOnly(turn.text)) return true;
  const interrupts =
    before && before.speakerKey === after?.speakerKey && before.speakerKey !== turn.speakerKey;
  return Boolean(interrupts) && turn.end - turn.start <= BACKCHANNEL_MAX_SECONDS;
}

export function buildTurns(segments: readonly TranscriptSegment[], options: TurnOptions): TranscriptTurn[] {
  const turns = groupIntoTurns(toTimeline(segments, options.originEpochMs), options);
  const isClean = options.mode === 'clean';
  turns.forEach((turn, position) => {
    // A stutter may run over two lines. A single line is clean already, and cleaning is most of the work here.
    if (turn.segmentIds.length > 1)
      turn.text = isClean ? cleanTranscriptText(turn.verbatimText) : turn.verbatimText;
    turn.backchannel = isClean && isBackchannel(turn, turns[position - 1], turns[position + 1]);
  });
  return turns;
}
