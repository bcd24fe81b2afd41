import { groupBy } from '../../../shared/groupBy.ts';
import {
  isNamedByTurn,
  isTranscriptSpeakerLocked,
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';

/** Single turns that the user gave to somebody. Their name is not that of the voice, whose other lines are more. */
export function assignedByHand<Line extends Partial<StoredTranscriptSegment>>(
  all: readonly Line[],
): Set<Line> {
  const assigned = [...groupBy(all, ({ speaker }) => speaker)].flatMap(([speaker, lines]) => {
    const named = lines.filter((line) => line.speakerName && isTranscriptSpeakerLocked(line));
    const byName = [...groupBy(named, ({ speakerName }) => speakerName).values()];
    const ofVoice =
      speaker &&
      speaker !== YOU_SPEAKER_KEY &&
      byName.find((same) => same.length * 2 >= lines.length && !same.some(isNamedByTurn));
    return byName.filter((same) => same !== ofVoice).flat();
  });
  return new Set(assigned);
}
