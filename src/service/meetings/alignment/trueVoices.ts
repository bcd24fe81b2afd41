import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { isAudible, levelsBetween } from '../../../shared/meetings/words/loudness.ts';

/** In made meetings a piece of another voice reached 2 seconds, and somebody who spoke twice 9. */
const NEGLIGIBLE_CLUSTER_SECONDS = 5;
const NEGLIGIBLE_CLUSTER_SHARE = 0.01;
const ROOM_QUIET_SHARE = 0.8;
const ROOM_MIN_QUIET_SECONDS = 20;
/** Where nobody called, no cluster is a call's. */
const ROOM_MIN_SECONDS_WITHOUT_CALL = NEGLIGIBLE_CLUSTER_SECONDS;

type Turns = readonly DiarizationSegment[];

function sumBySpeaker(turns: Turns, seconds: (turn: DiarizationSegment) => number): Map<string, number> {
  const sums = new Map<string, number>();
  for (const turn of turns) sums.set(turn.speaker, (sums.get(turn.speaker) ?? 0) + seconds(turn));
  return sums;
}

const lengthOf = ({ start, end }: DiarizationSegment) => Math.max(0, end - start);

/** A cough or a laugh becomes a cluster of its own; it goes to whoever spoke nearest to it. */
export function foldNegligibleClusters(turns: Turns): DiarizationSegment[] {
  const talk = sumBySpeaker(turns, lengthOf);
  const total = [...talk.values()].reduce((sum, seconds) => sum + seconds, 0);
  const floor = Math.max(NEGLIGIBLE_CLUSTER_SECONDS, total * NEGLIGIBLE_CLUSTER_SHARE);
  const isReal = ({ speaker }: DiarizationSegment) => (talk.get(speaker) ?? 0) >= floor;
  const real = new TimeIndex(turns.filter(isReal));
  return turns.map((turn) =>
    isReal(turn) ? turn : { ...turn, speaker: real.nearest(turn.start, turn.end)?.speaker ?? turn.speaker },
  );
}

/**
 * The user is who talks most while the call is quiet. The microphone's other clusters are mostly the call itself, from
 * the loudspeakers; a person in the room talks long, and hardly ever over the call.
 */
export function microphoneVoices(turns: Turns, systemLevels: readonly number[]) {
  const talk = sumBySpeaker(turns, lengthOf);
  const quietTalk = sumBySpeaker(turns, (turn) => {
    const levels = levelsBetween(systemLevels, turn.start, turn.end);
    const loudShare = levels.length === 0 ? 0 : levels.filter(isAudible).length / levels.length;
    return lengthOf(turn) * (1 - loudShare);
  });
  const leastSeconds = systemLevels.some(isAudible) ? ROOM_MIN_QUIET_SECONDS : ROOM_MIN_SECONDS_WITHOUT_CALL;
  const [user, ...others] = [...quietTalk].sort((first, second) => second[1] - first[1]);
  const room = others.filter(
    ([speaker, quiet]) => quiet >= leastSeconds && quiet >= ROOM_QUIET_SHARE * (talk.get(speaker) ?? 0),
  );
  return { user: user?.[0] ?? null, room: new Set(room.map(([speaker]) => speaker)) };
}
