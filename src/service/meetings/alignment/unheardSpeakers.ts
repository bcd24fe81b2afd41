import { groupBy } from '../../../shared/groupBy.ts';
import { TRACKS } from '../../../shared/meetings/audioMeta.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import {
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { type PlacedLine, sourceOf } from './placeLines.ts';
import { REMOTE_PREFIX, REMOTE_UNKNOWN, ROOM_PREFIX, type SpokenWord } from './records.ts';

type SpokenLine = Pick<StoredTranscriptSegment, 'source' | 'speaker'>;

export type SpeakerOf = (line: SpokenLine) => string;

const idOf = ({ speaker = YOU_SPEAKER_KEY }: SpokenLine) => speaker;

/**
 * Tells who said what no pass has heard: whoever speaks in most other lines of that speaker. In a room a voice of its own
 * would take the speaker's name along.
 */
export function unheardSpeakers(lines: readonly PlacedLine[], heard: readonly SpokenWord[]): SpeakerOf {
  const voices = new Map(
    TRACKS.map((track) => [
      track,
      voicesOf(
        lines.filter((placed) => sourceOf(placed) === track),
        heard.filter(({ source }) => source === track),
      ),
    ]),
  );
  const onMicrophone = heard.filter(({ source }) => source === 'mic');
  const isRoom =
    onMicrophone.length > 0 && onMicrophone.every(({ speaker }) => speaker.startsWith(ROOM_PREFIX));
  const isCallTold = heard.some(({ speaker }) => speaker.startsWith(REMOTE_PREFIX));
  return (line) => {
    const voice = voices.get(line.source ?? 'system')?.get(idOf(line));
    if (line.source !== 'mic') {
      // Whom another device has recorded, this one has not heard
      const unheard = isCallTold ? `${REMOTE_PREFIX}unheard_${line.speaker}` : REMOTE_UNKNOWN;
      return line.speaker ? (voice ?? unheard) : REMOTE_UNKNOWN;
    }
    return isRoom ? (voice ?? `${ROOM_PREFIX}unheard_${idOf(line)}`) : YOU_SPEAKER_KEY;
  };
}

function voicesOf(lines: readonly PlacedLine[], heard: readonly SpokenWord[]): Map<string, string> {
  const words = new TimeIndex(heard);
  return new Map(
    [...groupBy(lines, ({ line }) => idOf(line))].flatMap(([id, ofSpeaker]) => {
      const spoken = ofSpeaker.flatMap(({ start, end }) => words.touching(start, end));
      const byVoice = [...groupBy(spoken, ({ speaker }) => speaker)];
      const [voice] = byVoice.sort(([, one], [, other]) => other.length - one.length)[0] ?? [];
      return voice === undefined ? [] : [[id, voice] as const];
    }),
  );
}
