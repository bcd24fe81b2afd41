/*
 * Turns the segments of an alignment into the lines that a note stores, and lets them inherit from
 * the lines that the note had. Clusters first get speaker ids and the ids get names, where names
 * given by hand to single turns are kept apart from those of the voices. Clusters known to be one
 * voice are then joined, which changes `speakerIds` in place, so this has to happen before the
 * first line is built. At the end the names that a turn gave to a whole voice are settled over the
 * lines of the call.
 */
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import {
  isTranscriptSpeakerLocked,
  type StoredTranscriptSegment,
  type TranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { nameVoices, settleTurnNames } from '../../../shared/meetings/view/turnNames.ts';
import { assignedByHand } from './assignedByHand.ts';
import { type Inheritance, inheritIds } from './inheritIds.ts';
import { placeLines, sharedSeconds } from './placeLines.ts';
import {
  type AlignedSegment,
  type AlignedTranscript,
  REMOTE_PREFIX,
  REMOTE_UNKNOWN,
  ROOM_PREFIX,
} from './records.ts';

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
  {
    segments,
    callEndedAt,
    voices = [],
  }: Pick<AlignedTranscript, 'segments' | 'callEndedAt'> & { voices?: string[][] },
  previous: readonly StoredTranscriptSegment[] = [],
  inheritance: Inheritance = {},
): NoteSegments {
  const speakerIds = inheritIds(segments, previous, inheritance);
  const byHand = assignedByHand(previous);
  // Names of single turns are left out here, or one turn given to Ana could rename the whole
  // voice.
  const names = settledSpeakers(previous.filter((line) => !byHand.has(line)));
  const assigned = new TimeIndex(
    placeLines(previous, inheritance.origin).filter(({ line }) => byHand.has(line)),
  );
  // The old line must come from the same side and fill more than half of the new segment. Of five
  // seconds, three are enough and exactly two and a half are not.
  const assignedName = (segment: AlignedSegment, source: TranscriptSegment['source']) => {
    const found = assigned
      .touching(segment.timestamp, segment.end)
      .filter(({ line }) => line.source === source)
      .find((old) => sharedSeconds(old, segment) * 2 > segment.end - segment.timestamp);
    return found && lockedName(found.line);
  };
  // `whoSaid` reads the ids and names below, so it would give out ids from before the join if this
  // came later.
  for (const clusters of voices) joinClusters(clusters, speakerIds, names);
  const speakerBefore = speakersOfUntoldCall(segments, previous, inheritance.origin);
  const whoSaid = (cluster: string): Pick<TranscriptSegment, 'source'> & Naming => {
    const speaker = speakerIds[cluster];
    const isUser = cluster === YOU_SPEAKER_KEY;
    // The user's cluster may have inherited the id of a named speaker; only without one does it
    // fall back to the plain user key.
    if (speaker === YOU_SPEAKER_KEY || (speaker === undefined && isUser))
      return { source: 'mic', speaker: YOU_SPEAKER_KEY };
    // A cluster without an id, such as the unknown remote one, gives a line that names no speaker
    // at all.
    if (speaker === undefined) return { source: 'system' };
    const named = { speaker, ...(names.get(speaker) ?? { speakerIsPlaceholder: true }) };
    return isUser || cluster.startsWith(ROOM_PREFIX)
      ? { source: 'mic', speakerLocation: 'room', ...named }
      : { source: 'system', ...named };
  };
  const built: NoteSegments = { call: [], afterCall: [], speakerIds };
  const ofKnownVoice = new Map<string, TranscriptSegment>();
  for (const [index, segment] of segments.entries()) {
    const { speaker, text, timestamp, end, afterCall } = segment;
    // A line after the call counts from the call's end: 1250 with an end of 1200 is stored as 50.
    const zero = afterCall ? (callEndedAt ?? 0) : 0;
    const line: TranscriptSegment = {
      id: `reprocessed-${index}`,
      text,
      ...(segment.words?.some(({ isEdited }) => isEdited) && { textEdited: true }),
      timestamp: timestamp - zero,
      endTimestamp: end - zero,
      ...whoSaid(speaker),
      ...(speaker === REMOTE_UNKNOWN && speakerBefore(segment)),
    };
    // The line is kept here without the name of a single turn. That is the version to return to if
    // the name turns out to belong to another voice that was only talking nearby.
    if (speakerIds[speaker] !== undefined) ofKnownVoice.set(line.id, line);
    built[afterCall ? 'afterCall' : 'call'].push({ ...line, ...assignedName(segment, line.source) });
  }
  // After a crash nobody has told yet whose voice the user named in a turn
  const { names: told, overheard } = settleTurnNames(built.call.filter(({ id }) => ofKnownVoice.has(id)));
  const call = built.call.map((line) => (overheard.has(line.id) && ofKnownVoice.get(line.id)) || line);
  return { ...built, call: nameVoices(call, told) };
}

/** Without the speaker models nobody tells the call's voices apart, and its lines keep the speakers that they had. */
function speakersOfUntoldCall(
  segments: readonly AlignedSegment[],
  previous: readonly StoredTranscriptSegment[],
  origin: number | null | undefined,
): (segment: AlignedSegment) => Naming | undefined {
  // One remote voice that was told apart is enough to switch this off; the old speakers would
  // otherwise mix with the new ids.
  if (segments.some(({ speaker }) => speaker.startsWith(REMOTE_PREFIX))) return () => undefined;
  const call = new TimeIndex(placeLines(previous, origin).filter(({ line }) => line.source === 'system'));
  return ({ timestamp, end }) => {
    const { speaker, speakerName, speakerIsPlaceholder } = call.fillingMost(timestamp, end)?.line ?? {};
    // The name and the placeholder flag are carried over, but no lock.
    return speaker ? { speaker, ...(speakerName && { speakerName }), speakerIsPlaceholder } : undefined;
  };
}

/** Who comes back in a resumed meeting stays one speaker, unless the two have been given different names. */
function joinClusters(
  clusters: readonly string[],
  speakerIds: Record<string, string>,
  names: ReadonlyMap<string, Naming>,
): void {
  const ids = clusters.flatMap((cluster) => speakerIds[cluster] ?? []);
  // A locked name goes before any other name, and a name before the mere order of the clusters.
  const kept = ids.find((id) => names.get(id)?.speakerLocked) ?? ids.find((id) => names.has(id)) ?? ids[0];
  if (kept === undefined) return;
  for (const cluster of clusters) {
    const name = names.get(speakerIds[cluster] ?? '')?.speakerName;
    // A cluster without a name joins the kept id, as does one with the same name. With Sam and
    // Dana the second keeps its own id.
    if (name === undefined || name === names.get(kept)?.speakerName) speakerIds[cluster] = kept;
  }
}

/**
 * A locked line that does not say where its lock came from counts as locked by the user.
 */
const lockedName = ({ speakerName, speakerLockSource = 'user' }: StoredTranscriptSegment): Naming => ({
  speakerName,
  speakerIsPlaceholder: false,
  speakerLocked: true,
  speakerStatus: 'locked',
  speakerLockSource,
});

/** A speaker's first name holds, unless the user locked another. */
function settledSpeakers(previous: readonly StoredTranscriptSegment[]): Map<string, Naming> {
  const names = new Map<string, Naming>();
  for (const line of previous) {
    const { speaker, speakerName, speakerIsPlaceholder } = line;
    // Once a locked name is stored for a speaker, later lines no longer change it, not even locked
    // ones. An unlocked name gives way to the first lock, as Sam does to Dana.
    if (!speaker || !speakerName || speakerIsPlaceholder || names.get(speaker)?.speakerLocked) continue;
    if (isTranscriptSpeakerLocked(line)) names.set(speaker, lockedName(line));
    else if (!names.has(speaker)) names.set(speaker, { speakerName, speakerIsPlaceholder: false });
  }
  return names;
}
