import type { LostInTranscript, NoteText } from '../../../shared/bridge/noteRecords.ts';
import { insertByTime } from '../../../shared/meetings/transcript/joinTranscripts.ts';
import { correctLines, speakersOf } from '../../../shared/meetings/transcript/lineCorrections.ts';
import {
  isTranscriptSpeakerLocked,
  type TranscriptSegment,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import {
  parseTranscriptSegments,
  serializeTranscriptSegments,
} from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { stillStands } from './missedTexts.ts';

type Lines = readonly TranscriptSegment[];

const linesOf = (transcript: string): TranscriptSegment[] =>
  transcript.startsWith('[')
    ? parseTranscriptSegments(transcript)
    : [{ id: 'text', source: 'mic', text: transcript }];

interface Added {
  text: string;
  /** Below what was written since. Names of speakers come back in their place. */
  isBelow: boolean;
}

/** Those whose speakers still have the names to which these gave way. */
function namedBefore(lines: Lines, earlier: Lines, { names }: LostInTranscript): TranscriptSegment[] {
  const nameNow = new Map(lines.map(({ id, speakerName = '' }) => [id, speakerName]));
  return earlier.filter(
    (line) =>
      isTranscriptSpeakerLocked(line) &&
      nameNow.has(line.id) &&
      names[line.speakerName ?? ''] === nameNow.get(line.id),
  );
}

/** A transcript keeps to its times. */
function addedLines(lines: Lines, earlier: Lines, lost?: LostInTranscript): Added | null {
  const missing = earlier.filter(
    ({ id, text }) => (!lost || lost.lines.includes(id)) && !lines.some((line) => line.text === text),
  );
  const named = lost ? namedBefore(lines, earlier, lost) : [];
  if (missing.length + named.length === 0) return null;
  const all = missing.reduce(insertByTime, correctLines(lines, speakersOf(named)));
  return { text: serializeTranscriptSegments(all), isBelow: missing.length > 0 };
}

/** Those of an item, a task or a heading, also where somebody has only begun to type them. A number may begin with one of them. */
const MARKS_BEFORE = /^(?:[\s\\]|[>#*+-](?!\d)|\[[ xX]?\]?)+/gm;
const unmarked = (text: string): string => text.replace(MARKS_BEFORE, '');

/** All that stands in a text now, and below it what only an earlier version held. Null where no line of a transcript comes back. */
export function addedBelow(
  name: NoteText,
  now: string,
  earlier: string,
  lost?: LostInTranscript,
): Added | null {
  if (now === earlier) return { text: now, isBelow: false };
  if (name === 'transcript' && [now, earlier].some((transcript) => transcript.startsWith('[')))
    return addedLines(linesOf(now), linesOf(earlier), lost);
  const standing = unmarked(now);
  const paragraphs = earlier
    .split(/\n\s*\n/)
    .filter((paragraph) => !stillStands(unmarked(paragraph), standing));
  const isBelow = paragraphs.length > 0;
  return { text: isBelow ? [now.trimEnd(), ...paragraphs].join('\n\n') : now, isBelow };
}
