// While nobody tells the voices of a recording apart, a name that the user gives belongs to one turn alone.
import { groupBy } from '../../groupBy.ts';
import {
  isNamedByTurn,
  isTranscriptSpeakerLocked,
  type TranscriptSegment,
} from '../transcript/segmentFields.ts';
import { applyTranscriptSpeakerPatch } from '../transcript/transcriptSegments.ts';
import { nameSegments } from './speakerEdits.ts';

type Segments = readonly TranscriptSegment[];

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

/** Who says less of a turn only says "yes" in between. */
const LEAST_SHARE = 0.25;

function voicesOf(turn: TranscriptSegment[]) {
  const voices = [...groupBy(turn, ({ speaker = '' }) => speaker)]
    .map(([speaker, lines]) => ({ speaker, lines, length: lengthOf(lines) }))
    .sort((one, other) => other.length - one.length);
  const [first, second] = voices;
  const whole = lengthOf(turn);
  return {
    name: turn[0]?.speakerName ?? '',
    voices,
    speaking: voices.filter((voice) => voice === first || voice.length >= whole * LEAST_SHARE),
    lead: (first?.length ?? 0) - (second?.length ?? 0),
  };
}

/**
 * What the named turns mean once the voices are known. While they were not, everybody's words stood in one turn, so its
 * name is that of the voice that spoke most, unless that one has another name from a turn that leaves less doubt.
 */
export function settleTurnNames(told: Segments) {
  const names = new Map<string, string>();
  const overheard = new Set<string>();
  const turns = namedTurns(told).map(voicesOf);
  for (const { name, voices, speaking } of turns.sort((one, other) => other.lead - one.lead)) {
    const meant =
      speaking.find(({ speaker }) => names.get(speaker) === name) ??
      speaking.find(({ speaker }) => !names.has(speaker));
    if (meant) names.set(meant.speaker, name);
    for (const voice of voices)
      if (voice !== (meant ?? voices[0])) for (const { id } of voice.lines) overheard.add(id);
  }
  return {
    names,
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
