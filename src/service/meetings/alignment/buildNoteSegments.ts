import {
  isTranscriptSpeakerLocked,
  type StoredTranscriptSegment,
  type TranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcriptSegment.ts';
import { type Inheritance, inheritSpeakerIds } from './inheritSpeakerIds.ts';
import { type AlignedTranscript, ROOM_PREFIX } from './records.ts';

export interface NoteSegments {
  call: TranscriptSegment[];
  /** Counted from the call's end. */
  afterCall: TranscriptSegment[];
  /** Which of the note's speakers each cluster became. */
  speakerIds: Record<string, string>;
}

type Naming = Partial<TranscriptSegment>;

/** The lines that a note stores for an aligned transcript. Its speakers keep their ids, names and locks. */
export function buildNoteSegments(
  { segments, callEndedAt }: Pick<AlignedTranscript, 'segments' | 'callEndedAt'>,
  previous: readonly StoredTranscriptSegment[] = [],
  inheritance: Inheritance = {},
): NoteSegments {
  const speakerIds = inheritSpeakerIds(segments, previous, inheritance);
  const names = settledSpeakers(previous);
  const whoSaid = (cluster: string): Pick<TranscriptSegment, 'source'> & Naming => {
    if (cluster === YOU_SPEAKER_KEY) return { source: 'mic', speaker: YOU_SPEAKER_KEY };
    const speaker = speakerIds[cluster];
    if (speaker === undefined) return { source: 'system' };
    const named = { speaker, ...(names.get(speaker) ?? { speakerIsPlaceholder: true }) };
    return cluster.startsWith(ROOM_PREFIX)
      ? { source: 'mic', speakerLocation: 'room', ...named }
      : { source: 'system', ...named };
  };
  const built: NoteSegments = { call: [], afterCall: [], speakerIds };
  for (const [index, { speaker, text, timestamp, end, afterCall }] of segments.entries()) {
    const zero = afterCall ? (callEndedAt ?? 0) : 0;
    built[afterCall ? 'afterCall' : 'call'].push({
      id: `reprocessed-${index}`,
      text,
      timestamp: timestamp - zero,
      endTimestamp: end - zero,
      ...whoSaid(speaker),
    });
  }
  return built;
}

/** A speaker's first name holds, unless the user locked another. */
function settledSpeakers(previous: readonly StoredTranscriptSegment[]): Map<string, Naming> {
  const names = new Map<string, Naming>();
  for (const line of previous) {
    const { speaker, speakerName, speakerIsPlaceholder, speakerLockSource = 'user' } = line;
    if (!speaker || !speakerName || speakerIsPlaceholder || names.get(speaker)?.speakerLocked) continue;
    const name = { speakerName, speakerIsPlaceholder: false };
    if (isTranscriptSpeakerLocked(line)) {
      names.set(speaker, { ...name, speakerLocked: true, speakerStatus: 'locked', speakerLockSource });
    } else if (!names.has(speaker)) names.set(speaker, name);
  }
  return names;
}
