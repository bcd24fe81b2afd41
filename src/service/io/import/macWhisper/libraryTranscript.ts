import type { TranscriptSegment } from '../../../../shared/bridge/meetingRecords.ts';
import { groupBy } from '../../../../shared/groupBy.ts';
import { type Fields, parseJson, recordsOf, textOf } from '../../../../shared/looseJson.ts';
import { YOU_SPEAKER_KEY } from '../../../../shared/meetings/transcript/segmentFields.ts';
import type { Recording } from './libraryItem.ts';
import { collapsed, finiteOr, hexId } from './libraryValues.ts';

const BLEED_WINDOW_MS = 1500;
/** One or two shared words are chance. */
const BLEED_MIN_RUN = 3;
/** So many words between two runs were misheard, and go with them. */
const BLEED_MAX_GAP = 2;

/** Times are milliseconds from the recording's start. */
interface Word {
  start: number;
  text: string;
}

interface Line extends Word {
  end: number;
  /** The user said it into the microphone. */
  isOwn: boolean;
  words: Word[];
}

const formOf = ({ text }: Word): string => text.toLowerCase().replace(/[^\p{L}\p{N}']/gu, '');

function lineOf({ text, start, finish, speakerID, wordsJson }: Fields, micSpeakerId: string | null): Line {
  const words = recordsOf(parseJson(textOf(wordsJson))).flatMap((word) =>
    Number.isInteger(word.startTime) && typeof word.text === 'string'
      ? { start: Number(word.startTime), text: word.text }
      : [],
  );
  const from = finiteOr(start, 0);
  return {
    text: collapsed(text),
    start: from,
    end: finiteOr(finish, from),
    isOwn: hexId(speakerID) === micSpeakerId,
    words,
  };
}

/** The microphone's words that came from the loudspeakers. The call's track never carries the user's voice. */
function findBleed(lines: readonly Line[]): Set<Word> {
  const onCall = groupBy(
    lines.flatMap(({ isOwn, words }) => (isOwn ? [] : words)),
    formOf,
  );
  onCall.delete('');
  const heard = lines.flatMap(({ isOwn, words }) => (isOwn ? words : []));
  const isEcho = (word: Word) =>
    onCall.get(formOf(word))?.some(({ start }) => Math.abs(start - word.start) <= BLEED_WINDOW_MS);
  const marks = heard.map((word) => (isEcho(word) ? 'x' : '.')).join('');
  const bleed = new Set<Word>();
  let lastEnd = -Infinity;
  for (const { index, 0: run } of marks.matchAll(/x+/g)) {
    if (run.length < BLEED_MIN_RUN) continue;
    const from = index - lastEnd <= BLEED_MAX_GAP ? lastEnd : index;
    lastEnd = index + run.length;
    for (const word of heard.slice(from, lastEnd)) bleed.add(word);
  }
  return bleed;
}

function dropBleed(lines: readonly Line[]): Line[] {
  const bleed = findBleed(lines);
  return lines.flatMap((line) => {
    const kept = line.words.filter((word) => !bleed.has(word));
    if (kept.length === line.words.length) return line;
    const text = collapsed(kept.map((word) => word.text).join(' '));
    return kept[0] && text ? { ...line, text, start: kept[0].start } : [];
  });
}

/** The library's own names for the other side are not kept: the pass over the audio finds those voices. */
export function buildTranscriptSegments(
  rows: readonly Fields[],
  { kind, micSpeakerId, offsetSeconds }: Pick<Recording, 'kind' | 'micSpeakerId' | 'offsetSeconds'>,
): TranscriptSegment[] {
  const secondsAt = (milliseconds: number) => Math.round(milliseconds + offsetSeconds * 1000) / 1000;
  const lines = rows.map((row) => lineOf(row, micSpeakerId)).filter(({ text }) => text);
  return dropBleed(lines).map(({ text, start, end, isOwn }, index) => ({
    id: `macwhisper-${index}`,
    text,
    timestamp: secondsAt(start),
    endTimestamp: secondsAt(Math.max(start, end)),
    source: isOwn || kind !== 'meeting' ? 'mic' : 'system',
    ...(isOwn && { speaker: YOU_SPEAKER_KEY }),
  }));
}
