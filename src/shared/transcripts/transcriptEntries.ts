import type { TranscriptSegment } from '../bridge/meetingRecords.ts';
import type { NoteItem } from '../bridge/noteRecords.ts';
import { parseDbTimestamp } from '../storage/dbTimestamp.ts';
import type { Translate } from '../translate.ts';

/** As it is stored. Only recorded meetings say who spoke. */
export type StoredSegment = Partial<TranscriptSegment>;

/** What one speaker said without a longer pause. Times are seconds. */
export interface TranscriptEntry extends StoredSegment {
  text: string;
  timestamp: number;
  /** When its last segment began. */
  endTimestamp: number;
}

/** Speaker ids and who they are. */
export type SpeakerNames = ReadonlyMap<string, string>;

const LONGEST_PAUSE = 2;
/** Larger times are epoch milliseconds, as a live recording writes them. */
const LARGEST_SECONDS = 1e9;

/** Puts all segments on one clock that counts seconds. */
function normalizeSegmentTimestamps(
  segments: readonly StoredSegment[],
  createdAt: string | undefined,
): readonly StoredSegment[] {
  const times = segments.flatMap(({ timestamp }) =>
    Number.isFinite(timestamp) ? [timestamp as number] : [],
  );
  const created = parseDbTimestamp(createdAt)?.getTime() ?? 0;
  const zero = times.length > 0 ? times.reduce((first, time) => Math.min(first, time)) : created;
  if (zero <= LARGEST_SECONDS) return segments;
  const seconds = (time: number | undefined) =>
    Number.isFinite(time) ? ((time as number) - zero) / 1000 : time;
  return segments.map((segment) => ({
    ...segment,
    timestamp: seconds(segment.timestamp),
    endTimestamp: seconds(segment.endTimestamp),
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
    const text = segment.text?.trim();
    if (!text) continue;
    const time = Number.isFinite(segment.timestamp) ? (segment.timestamp as number) : 0;
    const entry = entries.at(-1);
    if (entry && speakerKey(entry) === speakerKey(segment) && time - previousTime < LONGEST_PAUSE) {
      entry.text += ` ${text}`;
      entry.endTimestamp = time;
    } else {
      entries.push({ ...segment, text, timestamp: time, endTimestamp: time });
    }
    previousTime = time;
  }
  return entries;
}

/** The entries of a note's transcript, on one clock. */
export const transcriptEntries = (
  note: Pick<NoteItem, 'created_at'>,
  segments: readonly StoredSegment[],
): TranscriptEntry[] => mergeSegments(normalizeSegmentTimestamps(segments, note.created_at));

export function resolveSpeaker(segment: StoredSegment, names: SpeakerNames, translate: Translate): string {
  const { speaker = '', source } = segment;
  const name = ownName(segment) || names.get(speaker);
  if (name) return name;
  if (speaker === 'you') return translate('transcript.speaker.you');
  const number = Number.parseInt(speaker.replace('speaker_', ''), 10);
  if (!Number.isNaN(number)) return translate('notes.speaker.label', { n: number + 1 });
  if (source === 'mic') return translate('transcript.speaker.you');
  if (source === 'system') return translate('transcript.speaker.others');
  return translate('notes.speaker.unknown');
}
