import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import {
  type StoredTranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import { isYouSegment } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { isNamed } from '../../speakers/storedTranscript.ts';
import { type PlacedLine, placeLines, sharedSeconds } from './placeLines.ts';
import { type AlignedSegment, REMOTE_PREFIX, ROOM_PREFIX } from './records.ts';

const VOTE_REACH_SECONDS = 1;
/** Of the votes, before all that was said in a room can be one person's. */
const NEARLY_ALL = 0.8;
/** Of the votes, from which on the second of two ids may be the right one. */
const RIVAL_SHARE = 0.3;

export interface Inheritance {
  /** What each cluster became in the last run; only when the clusters are the very same. */
  fixedIds?: Readonly<Record<string, string>> | undefined;
  /** Epoch milliseconds at which the note's audio begins. */
  origin?: number | null;
}

const isOnMicrophone = ({ source }: StoredTranscriptSegment) => source === 'mic';

const SIDES = [
  { prefix: REMOTE_PREFIX, holds: (line: StoredTranscriptSegment) => !isOnMicrophone(line) },
  { prefix: ROOM_PREFIX, also: YOU_SPEAKER_KEY, holds: isOnMicrophone },
];

const numberOf = (id: string | undefined): number | null => {
  const digits = /^speaker_(\d+)$/.exec(id ?? '')?.[1];
  return digits === undefined ? null : Number(digits);
};

type IdOf = (line: StoredTranscriptSegment) => string | undefined;

const numberedId: IdOf = ({ speaker }) => (numberOf(speaker) === null ? undefined : speaker);
const anyId: IdOf = (line) => (isYouSegment(line) ? YOU_SPEAKER_KEY : numberedId(line));

/**
 * Names hang on a note's speaker ids, and a pass numbers its clusters anew. So each cluster takes the id that spoke at
 * its times before, or one that nobody has had.
 */
export function inheritIds(
  segments: readonly AlignedSegment[],
  previous: readonly StoredTranscriptSegment[],
  { fixedIds = {}, origin = null }: Inheritance,
): Record<string, string> {
  const clusters = new Set(segments.map(({ speaker }) => speaker));
  // Among voices in a room, the user is who was known as him before
  const idOf = clusters.has(YOU_SPEAKER_KEY) ? numberedId : anyId;
  const free = new Set(previous.flatMap((line) => idOf(line) ?? []));
  let nextNumber = Math.max(-1, ...[...free].map((id) => numberOf(id) ?? -1)) + 1;
  const ids: Record<string, string> = {};
  const claim = (cluster: string, id: string | undefined) => {
    if (id !== undefined && free.delete(id)) ids[cluster] = id;
  };
  const unnamed = (prefix: string) => [...clusters].filter((id) => id.startsWith(prefix) && !ids[id]);

  for (const { prefix } of SIDES) for (const cluster of unnamed(prefix)) claim(cluster, fixedIds[cluster]);
  const placed = placeLines(previous, origin);
  for (const { prefix, also, holds } of SIDES) {
    const votes = countVotes(
      segments.filter(({ speaker }) => speaker.startsWith(prefix) || speaker === also),
      placed.filter(({ line }) => holds(line)),
      idOf,
    );
    claim(YOU_SPEAKER_KEY, namedTalker(votes.get(YOU_SPEAKER_KEY), previous));
    const surest = () =>
      unnamed(prefix)
        .flatMap((cluster) => ({ cluster, ...leadingVote(votes.get(cluster), free) }))
        .filter(({ id }) => id !== undefined)
        .sort((first, second) => second.lead - first.lead)[0];
    for (let next = surest(); next; next = surest()) claim(next.cluster, next.id);
    for (const cluster of unnamed(prefix)) ids[cluster] = `speaker_${nextNumber++}`;
  }
  return callAloneFirst(ids, previous);
}

/** Who proves to be the only other person would keep the number of one among several, who were all the same. */
function callAloneFirst(
  ids: Record<string, string>,
  previous: readonly StoredTranscriptSegment[],
): Record<string, string> {
  const [alone, ...others] = Object.keys(ids).filter((cluster) => ids[cluster] !== YOU_SPEAKER_KEY);
  const named = new Set(previous.filter(isNamed).map(({ speaker }) => speaker));
  if (alone === undefined || others.length > 0 || named.has(ids[alone])) return ids;
  let number = 0;
  while (named.has(`speaker_${number}`)) number++;
  return { ...ids, [alone]: `speaker_${number}` };
}

/**
 * Among people in one room, a pass takes who talks most for the user. The diarizer at the stop did not guess, so whoever
 * has got a name since keeps it.
 */
function namedTalker(
  votes: ReadonlyMap<string, number> = new Map(),
  previous: readonly StoredTranscriptSegment[],
): string | undefined {
  const { id, weight } = bestVote(votes);
  const total = [...votes.values()].reduce((sum, each) => sum + each, 0);
  const hasName = previous.some((line) => line.speaker === id && isNamed(line));
  const isUserKnown = previous.some(({ speaker }) => speaker === YOU_SPEAKER_KEY);
  return hasName && !isUserKnown && weight >= NEARLY_ALL * total ? id : undefined;
}

/**
 * A line votes once, for the paragraph that it shares most of its time with. An answer begins the moment that the
 * question ends; voting for both, it would hand its name to the one who asked.
 */
function countVotes(
  segments: readonly AlignedSegment[],
  voters: readonly PlacedLine[],
  idOf: IdOf,
): Map<string, Map<string, number>> {
  const votes = new Map<string, Map<string, number>>();
  const paragraphs = new TimeIndex(segments.map((segment) => ({ ...segment, start: segment.timestamp })));
  for (const voter of voters) {
    const { start, end, line } = voter;
    const [id, weight] = [idOf(line), line.text?.length || 1];
    if (id === undefined) continue;
    const shared = (segment: AlignedSegment) => sharedSeconds(voter, segment);
    const [own] = paragraphs
      .touching(start - VOTE_REACH_SECONDS, Math.max(end, start + VOTE_REACH_SECONDS))
      .filter((segment) => shared(segment) > 0 || segment.timestamp <= start + VOTE_REACH_SECONDS)
      .sort((first, second) => shared(second) - shared(first));
    if (!own) continue;
    const ofCluster = votes.get(own.speaker) ?? new Map<string, number>();
    votes.set(own.speaker, ofCluster.set(id, (ofCluster.get(id) ?? 0) + weight));
  }
  return votes;
}

/**
 * Among the ids that nobody has taken yet, and by how much it leads. A line that began in another's words may outvote the few
 * of somebody who said little, and would take both their names from them.
 */
function leadingVote(votes: ReadonlyMap<string, number> = new Map(), free: ReadonlySet<string>) {
  const total = [...votes.values()].reduce((sum, each) => sum + each, 0);
  const { id: best } = bestVote(votes);
  const [first, second] = [...votes]
    .filter(([id, weight]) => free.has(id) && (id === best || weight >= total * RIVAL_SHARE))
    .sort(([, one], [, other]) => other - one);
  return { id: first?.[0], lead: (first?.[1] ?? 0) - (second?.[1] ?? 0) };
}

function bestVote(votes: ReadonlyMap<string, number> = new Map()): { id?: string; weight: number } {
  const [id, weight = 0] = [...votes].sort((first, second) => second[1] - first[1])[0] ?? [];
  return { id, weight };
}
