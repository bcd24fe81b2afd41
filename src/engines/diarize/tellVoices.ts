import { groupBy } from '../../shared/groupBy.ts';
import { dot, unit } from '../../shared/speakers/voiceVector.ts';

/** The voice print of some speech. */
export interface Print {
  /** Of length 1. */
  vector: Float32Array;
  seconds: number;
}

export interface VoiceOptions {
  /** Above 0 it is the exact count, and the threshold plays no part. */
  numSpeakers?: number | undefined;
  /** A cosine distance: a larger one joins more prints into one voice. */
  threshold?: number | undefined;
}

/** Two voices become one, which goes on under the first one's place. */
interface Join {
  kept: number;
  joined: number;
  likeness: number;
}

interface Neighbour {
  place: number;
  likeness: number;
}

/** What one person says is more alike than this once some of it is joined, also in another room; two people are less. */
const SAME_VOICE_DISTANCE = 0.25;
/** A shorter print is too blurred to found a voice, but tells one of those that are known. */
const FOUNDING_SECONDS = 1.5;
/** The time that joining takes grows with their square. */
const MOST_FOUNDERS = 2000;
/** Whoever says less in all is taken for the one who sounds most alike. */
const LEAST_SECONDS = 3;
/** One long speech does not outweigh all others. */
const HEAVIEST_SECONDS = 8;
const ROUNDS = 3;
/** In place of a neighbour that is not where it was. */
const MOVED = -1;

const weightOf = ({ seconds }: Print) => Math.min(seconds, HEAVIEST_SECONDS);

function add(sum: Float32Array, vector: Float32Array, weight = 1): void {
  for (let at = 0; at < sum.length; at++) sum[at] = (sum[at] ?? 0) + (vector[at] ?? 0) * weight;
}

function middleOf(prints: readonly Print[]): Float32Array {
  const sum = new Float32Array(prints[0]?.vector.length ?? 0);
  for (const print of prints) add(sum, print.vector, weightOf(print));
  return unit(sum) ?? sum;
}

const middlesOf = (voices: ReadonlyMap<number, readonly Print[]>): Map<number, Float32Array> =>
  new Map([...voices].map(([place, prints]) => [place, middleOf(prints)]));

function mostAlike(vector: Float32Array, others: ReadonlyMap<number, Float32Array>): Neighbour {
  const best = { place: -1, likeness: Number.NEGATIVE_INFINITY };
  for (const [place, other] of others) {
    const likeness = dot(vector, other);
    if (likeness > best.likeness) Object.assign(best, { place, likeness });
  }
  return best;
}

/** Joins the two voices that are most alike, again and again, until one is left. */
function joinAll(prints: readonly Print[]): Join[] {
  const sums = prints.map((print) => print.vector.map((part) => part * weightOf(print)));
  const middles = new Map(prints.map(({ vector }, place) => [place, vector]));
  const neighbours = new Map<number, Neighbour>();
  const look = (place: number) => {
    const middle = middles.get(place) ?? new Float32Array();
    middles.delete(place);
    neighbours.set(place, mostAlike(middle, middles));
    middles.set(place, middle);
  };
  for (const place of prints.keys()) look(place);
  const joins: Join[] = [];
  while (middles.size > 1) {
    const [kept, { place: joined, likeness }] = [...neighbours].reduce((best, one) =>
      one[1].likeness > best[1].likeness ? one : best,
    );
    if (joined === MOVED) {
      look(kept);
      continue;
    }
    joins.push({ kept, joined, likeness });
    const sum = sums[kept] ?? new Float32Array();
    add(sum, sums[joined] ?? sum);
    const middle = unit(sum) ?? sum;
    middles.delete(joined);
    neighbours.delete(joined);
    middles.set(kept, middle);
    look(kept);
    for (const [place, neighbour] of neighbours) {
      if (place === kept) continue;
      const now = dot(middles.get(place) ?? middle, middle);
      if (now >= neighbour.likeness) neighbours.set(place, { place: kept, likeness: now });
      // Nothing else is nearer than this one was, so a new look can wait until it would be the next to join.
      else if (neighbour.place === kept || neighbour.place === joined) neighbour.place = MOVED;
    }
  }
  return joins;
}

/** The voices that have said enough after each of the joins, the first time before any. */
function* voicesAfter(prints: readonly Print[], joins: readonly Join[]): Generator<Print[][]> {
  const voices = new Map(prints.map((print, place) => [place, [print]]));
  const isHeard = (voice: readonly Print[]) =>
    voice.reduce((sum, { seconds }) => sum + seconds, 0) >= LEAST_SECONDS;
  yield [...voices.values()].filter(isHeard);
  for (const { kept, joined } of joins) {
    voices.get(kept)?.push(...(voices.get(joined) ?? []));
    voices.delete(joined);
    yield [...voices.values()].filter(isHeard);
  }
}

function findVoices(founders: readonly Print[], { numSpeakers = 0, threshold }: VoiceOptions): Print[][] {
  const joins = joinAll(founders);
  const leastLikeness = 1 - (threshold ?? SAME_VOICE_DISTANCE);
  const isCounted = numSpeakers > 0;
  // Once two strangers are joined, others seem alike too.
  const strangers = joins.findIndex(({ likeness }) => likeness < leastLikeness);
  const states = voicesAfter(founders, isCounted || strangers < 0 ? joins : joins.slice(0, strangers));
  let found: Print[][] = [];
  for (const voices of states) {
    // Of the states in which nobody is missing yet, the last one has the fewest people in two halves.
    const isMissing = isCounted && voices.length < Math.min(found.length, numSpeakers);
    if (!isMissing) found = voices;
  }
  return found.length > 0 ? found : [[...founders]];
}

/**
 * Tells by their prints who says what, and answers the number of each print's voice. The long prints found the voices,
 * and then every print goes to the voice that it is most like: a short one is near enough to that, though not to others
 * as short.
 */
export function tellVoices(prints: readonly Print[], options: VoiceOptions = {}): number[] {
  const byLength = prints.toSorted((first, second) => second.seconds - first.seconds);
  const long = byLength.filter(({ seconds }) => seconds >= FOUNDING_SECONDS);
  const founders = long.length > 0 ? long : byLength.slice(0, 1);
  let voices = new Map(findVoices(founders.slice(0, MOST_FOUNDERS), options).entries());
  for (let round = 1; round < ROUNDS; round++) {
    const middles = middlesOf(voices);
    voices = groupBy(founders, ({ vector }) => mostAlike(vector, middles).place);
  }
  const middles = middlesOf(voices);
  return prints.map(({ vector }) => mostAlike(vector, middles).place);
}
