import {
  canonicalizeSpeakerStatus,
  isEpochStamp,
  type TranscriptSegment,
  type TranscriptSpeakerStatus,
} from './segmentFields.ts';
import {
  applyTranscriptSpeakerPatch,
  parseTranscriptSegments,
  SPEAKER_STATE_FIELDS,
  serializeTranscriptSegments,
} from './transcriptSegments.ts';

type Lines = readonly TranscriptSegment[];

/** A line that was held back comes after later ones. Equal times keep their order. */
export function insertByTime(lines: Lines, line: TranscriptSegment): TranscriptSegment[] {
  const time = line.timestamp ?? Number.POSITIVE_INFINITY;
  return lines.toSpliced(lines.findLastIndex(({ timestamp = 0 }) => timestamp <= time) + 1, 0, line);
}

const CERTAINTY: Partial<Record<TranscriptSpeakerStatus, number>> = { suggested: 1, confirmed: 1, locked: 2 };
const certaintyOf = (line: TranscriptSegment): number =>
  CERTAINTY[canonicalizeSpeakerStatus(line.speakerStatus, line) ?? 'provisional'] ?? 0;

/** The line, with what somebody has changed only in the other version of it. */
function withChangesOf(line: TranscriptSegment, other: TranscriptSegment | undefined): TranscriptSegment {
  if (!other) return line;
  const words = other.textEdited && !line.textEdited ? { text: other.text, textEdited: true } : {};
  if (certaintyOf(other) <= certaintyOf(line)) return { ...line, ...words };
  const speaker = Object.fromEntries(SPEAKER_STATE_FIELDS.map((field) => [field, other[field]]));
  return applyTranscriptSpeakerPatch({ ...line, ...words }, speaker);
}

const isLive = ({ timestamp }: TranscriptSegment): boolean => isEpochStamp(timestamp);
/** The lines of earlier recordings, once a pass has written them anew. */
const rebuiltPlaces = (lines: Lines): string =>
  JSON.stringify(lines.flatMap((line) => (isLive(line) ? [] : [[line.source, line.timestamp]])));

/**
 * The transcript of a meeting grows while others correct it, so two versions of it are joined line by line. Where both have
 * changed the same words, the winner's stand. Null unless both are of one running meeting.
 */
export function joinTranscripts(winner: string | null, loser: string | null): string | null {
  const [won, lost] = [parseTranscriptSegments(winner), parseTranscriptSegments(loser)];
  if (!won.some(isLive) || !lost.some(isLive) || rebuiltPlaces(won) !== rebuiltPlaces(lost)) return null;
  const [wonIds, lostById] = [new Set(won.map(({ id }) => id)), new Map(lost.map((line) => [line.id, line]))];
  const joined = won.map((line) => withChangesOf(line, lostById.get(line.id)));
  return serializeTranscriptSegments(lost.filter(({ id }) => !wonIds.has(id)).reduce(insertByTime, joined));
}
