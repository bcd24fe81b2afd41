import type { TranscriptSegment } from '../bridge/meetingRecords.ts';
import type { NoteItem } from '../bridge/noteRecords.ts';
import { isNumber, isRecord, listOf, parseJson, textOf } from '../looseJson.ts';
import { toTimeline } from '../meetings/transcript/timeline.ts';
import { meetingClock } from '../meetings/view/meetingTimes.ts';
import { memoize } from '../memoize.ts';
import type { Translate } from '../translate.ts';

/** As it is stored. Only recorded meetings say who spoke. */
export type StoredSegment = Partial<TranscriptSegment>;

/** What one speaker said without a longer pause. Times are seconds. */
export interface TranscriptEntry extends StoredSegment {
  text: string;
  timestamp: number;
  /** When its last segment began. */
  endTimestamp: number;
  /** When its last segment ended, where that is stored. */
  spokenUntil?: number;
}

/** Speaker ids and who they are. */
export type SpeakerNames = ReadonlyMap<string, string>;

const LONGEST_PAUSE = 2;

/** A text that is no JSON is the transcript of a recording that left no lines. */
export function parseTranscript(stored: unknown): StoredSegment[] {
  if (typeof stored !== 'string' || stored.trim() === '') return [];
  const parsed = parseJson(stored);
  return parsed === undefined ? [{ text: stored }] : listOf(parsed).filter(isRecord);
}

export const hasText = (segment: StoredSegment): segment is StoredSegment & { text: string } =>
  textOf(segment.text).trim() !== '';

/** In the order and with the times of the note's page. */
function onPageClock(segments: readonly StoredSegment[], audioOrigin: number | null): StoredSegment[] {
  const timed = toTimeline(segments, audioOrigin);
  const { at } = meetingClock(timed.filter(hasText));
  return timed.map(({ start, end, ...segment }) => ({
    ...segment,
    timestamp: at(start),
    endTimestamp: isNumber(segment.endTimestamp) ? at(end) : undefined,
  }));
}

const ownName = ({ speakerName, speakerIsPlaceholder }: StoredSegment): string =>
  speakerIsPlaceholder ? '' : (speakerName ?? '');

/** Segments that differ in it never share an entry, so that a name given to one is not given to its neighbour. */
const speakerKey = (segment: StoredSegment): string =>
  JSON.stringify([segment.speaker || '', ownName(segment), segment.speaker ? '' : (segment.source ?? '')]);

export function mergeSegments(segments: readonly StoredSegment[]): TranscriptEntry[] {
  const entries: TranscriptEntry[] = [];
  let previousTime = 0;
  for (const segment of segments) {
    const text = textOf(segment.text).trim();
    if (!text) continue;
    // A microphone can start before the track that a note's seconds are counted from.
    const time = isNumber(segment.timestamp) ? Math.max(0, segment.timestamp) : 0;
    const spokenUntil =
      isNumber(segment.endTimestamp) && segment.endTimestamp > time ? segment.endTimestamp : undefined;
    const entry = entries.at(-1);
    if (entry && speakerKey(entry) === speakerKey(segment) && time - previousTime < LONGEST_PAUSE) {
      entry.text += ` ${text}`;
      entry.endTimestamp = time;
      entry.spokenUntil = spokenUntil;
    } else {
      entries.push({ ...segment, text, timestamp: time, endTimestamp: time, spokenUntil });
    }
    previousTime = time;
  }
  return entries;
}

/**
 * The entries of a note's transcript, on the clock of its sound, which begins at `audioOrigin`. An upload is one mix, so
 * its lines' source tells of no speaker.
 */
export function transcriptEntries(
  note: Partial<Pick<NoteItem, 'note_type'>>,
  segments: readonly StoredSegment[],
  audioOrigin: number | null = null,
): TranscriptEntry[] {
  const lines = note.note_type === 'upload' ? segments.map(({ source: _source, ...line }) => line) : segments;
  return mergeSegments(onPageClock(lines, audioOrigin));
}

/** Looks each text up once: for each line, it would take half of the time that a long transcript needs. */
export function speakerNamer(names: SpeakerNames, translate: Translate): (segment: StoredSegment) => string {
  const textOfKey = memoize((key: string) => translate(key));
  const numbered = memoize((n: number) => translate('notes.speaker.label', { n }));
  return (segment) => {
    const { source } = segment;
    const speaker = textOf(segment.speaker);
    const name = ownName(segment) || names.get(speaker);
    if (name) return name;
    if (speaker === 'you') return textOfKey('transcript.speaker.you');
    const number = Number.parseInt(speaker.replace('speaker_', ''), 10);
    if (!Number.isNaN(number)) return numbered(number + 1);
    if (source === 'mic') return textOfKey('transcript.speaker.you');
    if (source === 'system') return textOfKey('transcript.speaker.others');
    return textOfKey('notes.speaker.unknown');
  };
}
