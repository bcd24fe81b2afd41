import { groupBy } from '../../../shared/groupBy.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import {
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { type PlacedLine, sourceOf } from './placeLines.ts';
import { REMOTE_UNKNOWN, ROOM_PREFIX, type SpokenWord } from './records.ts';

type SpokenLine = Pick<StoredTranscriptSegment, 'source' | 'speaker'>;

export type SpeakerOf = (line: SpokenLine) => string;

const idOf = ({ speaker = YOU_SPEAKER_KEY }: SpokenLine) => speaker;

/**
 * Tells who said what no pass has heard. At the microphone that is the user, but in a room whoever speaks in the other
 * lines of that speaker: a voice of its own would take the speaker's name along.
 */
export function unheardSpeakers(lines: readonly PlacedLine[], heard: readonly SpokenWord[]): SpeakerOf {
  const onMicrophone = heard.filter(({ source }) => source === 'mic');
  const isRoom =
    onMicrophone.length > 0 && onMicrophone.every(({ speaker }) => speaker.startsWith(ROOM_PREFIX));
  if (!isRoom) return ({ source }) => (source === 'mic' ? YOU_SPEAKER_KEY : REMOTE_UNKNOWN);
  const words = new TimeIndex(onMicrophone);
  const ofMicrophone = lines.filter((placed) => sourceOf(placed) === 'mic');
  const voices = new Map(
    [...groupBy(ofMicrophone, ({ line }) => idOf(line))].map(([id, ofSpeaker]) => {
      const spoken = ofSpeaker.flatMap(({ start, end }) => words.touching(start, end));
      const byVoice = [...groupBy(spoken, ({ speaker }) => speaker)];
      const [voice] = byVoice.sort(([, one], [, other]) => other.length - one.length)[0] ?? [];
      return [id, voice];
    }),
  );
  return (line) =>
    line.source === 'mic'
      ? (voices.get(idOf(line)) ?? `${ROOM_PREFIX}unheard_${idOf(line)}`)
      : REMOTE_UNKNOWN;
}
