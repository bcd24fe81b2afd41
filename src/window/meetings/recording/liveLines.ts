/*
 * Turns one event of the live transcription into the changes it makes to the recording state,
 * which the caller has to apply. A partial replaces the text being spoken for its source, a final
 * becomes a line placed by time and clears that text, and a retraction takes out the matching
 * line. The speaker memory follows the system source and supplies the speaker of its partial.
 */
import type { TranscriptSegment } from '../../../shared/bridge/meetingRecords.ts';
import type { meetingTranscriptionMembers } from '../../../shared/bridge/meetings.ts';
import type { PushPayloads } from '../../../shared/bridge/member.ts';
import { normalizeTranscriptSegment } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import type { LiveSpeakerMemory } from './liveSpeakerMemory.ts';
import { type MeetingRecordingState, withTranscript } from './meetingRecordingState.ts';

type MeetingSegmentEvent = PushPayloads<
  typeof meetingTranscriptionMembers
>['onMeetingTranscriptionSegment'][0];

const PARTIAL_OF = { mic: 'micPartial', system: 'systemPartial' } as const;

let linesSoFar = 0;

/** A line that was held back arrives after later ones. Equal times keep their order. */
function insertByTime(segments: readonly TranscriptSegment[], line: TranscriptSegment): TranscriptSegment[] {
  // A new line without a time goes last, while a present one without a time counts as 0. With
  // times 10, 20, 30 and a new 20, the last match is index 1 and the line lands at index 2. If no
  // line matches, -1 + 1 puts it first.
  const time = line.timestamp ?? Number.POSITIVE_INFINITY;
  return segments.toSpliced(segments.findLastIndex(({ timestamp = 0 }) => timestamp <= time) + 1, 0, line);
}

/** What one event of the live text changes. */
export function applyMeetingTranscriptEvent(
  { type, text, source, timestamp }: MeetingSegmentEvent,
  segments: readonly TranscriptSegment[],
  speakers: LiveSpeakerMemory,
): Partial<MeetingRecordingState> {
  if (type === 'retract') {
    const isMeant = (line: TranscriptSegment) =>
      line.source === source && line.timestamp === timestamp && line.text === text;
    // Source, time and text must agree, so the same words said at another time stay.
    return withTranscript(segments.filter((line) => !isMeant(line)));
  }
  if (type === 'partial') {
    if (source === 'system') speakers.hearPartial();
    return { [PARTIAL_OF[source]]: text, ...speakers.partialSpeaker };
  }
  const heard = normalizeTranscriptSegment<TranscriptSegment>({
    id: `seg-${++linesSoFar}`,
    text,
    source,
    timestamp,
  });
  const line = source === 'system' ? speakers.attribute(heard, segments) : heard;
  return {
    ...withTranscript(insertByTime(segments, line)),
    [PARTIAL_OF[source]]: '',
    ...speakers.partialSpeaker,
  };
}
