// While nobody tells the voices of a recording apart, a name that the user gives belongs to one turn alone.
import { groupBy } from '../../groupBy.ts';
import {
  isEpochStamp,
  isTranscriptSpeakerLocked,
  type StoredTranscriptSegment,
  type TranscriptSegment,
} from '../transcript/segmentFields.ts';
import { applyTranscriptSpeakerPatch } from '../transcript/transcriptSegments.ts';
import { nameSegments } from './speakerEdits.ts';

type Segments = readonly TranscriptSegment[];

export const isNamedByTurn = ({ speakerLockSource }: StoredTranscriptSegment): boolean =>
  speakerLockSource === 'turn';

/** "Speaker 1" may still be everybody on the call, here or on the device that records it. */
export const hasGuessedVoice = (segment: StoredTranscriptSegment): boolean =>
  isEpochStamp(segment.timestamp) && (isNamedByTurn(segment) || segment.speakerStatus === 'provisional');

export const nameTurn = (segments: Segments, lineIds: readonly string[], name: string): TranscriptSegment[] =>
  nameSegments(segments, ({ id }) => lineIds.includes(id), name).map((segment) =>
    lineIds.includes(segment.id)
      ? applyTranscriptSpeakerPatch(segment, { speakerLockSource: 'turn' })
      : segment,
  );

/** Neighbouring lines that were given one name. */
function namedTurns(told: Segments): TranscriptSegment[][] {
  const turns: TranscriptSegment[][] = [];
  told.forEach((line, position) => {
    if (!isNamedByTurn(line)) return;
    const before = told[position - 1];
    const goesOn = before && isNamedByTurn(before) && before.speakerName === line.speakerName;
    if (goesOn) turns.at(-1)?.push(line);
    else turns.push([line]);
  });
  return turns;
}

const lengthOf = (lines: Segments): number => lines.reduce((sum, { text }) => sum + text.length, 0);

/**
 * What the named turns mean once the voices are known. While they were not, everybody's words stood in one turn, so its
 * name is that of the voice that spoke most.
 */
export function settleTurnNames(told: Segments) {
  const names = new Map<string, { name: string; length: number }>();
  const overheard = new Set<string>();
  for (const turn of namedTurns(told)) {
    const voices = [...groupBy(turn, ({ speaker = '' }) => speaker)].sort(
      ([, one], [, other]) => lengthOf(other) - lengthOf(one),
    );
    for (const [, lines] of voices.slice(1)) for (const { id } of lines) overheard.add(id);
    const [speaker, lines] = voices[0] ?? ['', []];
    const named = { name: turn[0]?.speakerName ?? '', length: lengthOf(lines) };
    if (named.length > (names.get(speaker)?.length ?? 0)) names.set(speaker, named);
  }
  return {
    names: new Map([...names].map(([speaker, { name }]) => [speaker, name])),
    /** The lines of others in those turns, whose names are not theirs. */
    overheard,
  };
}

export const nameVoices = (segments: Segments, names: ReadonlyMap<string, string>): TranscriptSegment[] =>
  [...names].reduce(
    (lines, [speaker, name]) =>
      nameSegments(
        lines,
        (line) => line.speaker === speaker && (!isTranscriptSpeakerLocked(line) || line.speakerName === name),
        name,
      ),
    [...segments],
  );
