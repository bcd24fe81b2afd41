import { clamp } from '../../../shared/clamp.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { TRACKS } from '../../../shared/meetings/audioMeta.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { matchWords } from '../../../shared/meetings/words/retimeWords.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { type PlacedLine, sourceOf, writtenWords } from './placeLines.ts';
import { type SpokenWord, UNHEARD_SPEAKER } from './records.ts';

/** Fewer are another hearing of the same sound, or a slip of the live text. */
const LEAST_LOST_WORDS = 5;
/** Where a pass has heard more than one for so many, it has heard them otherwise. */
const LOST_FOR_ONE_HEARD = 3;
/** A word's place in a live line is a guess. */
const SAME_PLACE_SECONDS = 2;
const PAUSE_SECONDS = 4;

type WrittenWord = TimedWord & { of: PlacedLine };
type Pair = readonly [word: number, match: number];

/** What stands in either text between two places where both are the same. */
interface Difference {
  written: WrittenWord[];
  heard: SpokenWord[];
  /** A single word that both have here, by chance or as all that is left of a sentence. */
  isShared(word: SpokenWord): boolean;
  /** The time that the heard text leaves for it. */
  from: number;
  to: number;
}

interface LostWords {
  /** A piece for each line that they come from. */
  lost: SpokenWord[];
  /** Heard words that stand in them, too. */
  repeated: Set<SpokenWord>;
}

/**
 * What a pass has passed over. It is given half a minute at a time, of which a recogniser may leave out whole sentences
 * where two speak at once; and with loudspeakers it hears the others in the place of the user. The live text comes from
 * shorter pieces without that echo.
 */
export function lostWords(lines: readonly PlacedLine[], heard: readonly SpokenWord[]): LostWords {
  const found: LostWords = { lost: [], repeated: new Set() };
  const inOrder = heard.toSorted((one, other) => one.start - other.start);
  for (const source of TRACKS) {
    const own = inOrder.filter((word) => word.source === source);
    const others = inOrder.filter((word) => word.source !== source);
    // An echo that the live text took for speech is no loss
    const isEcho = (words: readonly TimedWord[]) => matchWords(words, others).length * 2 >= words.length;
    const written = lines
      .filter((placed) => sourceOf(placed) === source)
      .map((of) => writtenWords(of).map((word): WrittenWord => ({ ...word, of })))
      .flatMap((words) => (isEcho(words) ? [] : words));
    const pairs = matchWords(written, own);
    const voices = voicesOfSpeakers(pairs.map(([word, match]) => [written[word], own[match]]));
    for (const difference of differences(written, own, pairs).filter(isLoss)) {
      for (const { speaker, ...piece } of piecesOf(difference))
        found.lost.push({ ...piece, source, speaker: voices.get(speaker) ?? UNHEARD_SPEAKER[source] });
      for (const word of difference.heard.filter(difference.isShared)) found.repeated.add(word);
    }
  }
  return found;
}

function isLoss({ written, heard, isShared }: Difference): boolean {
  if (written.length < LEAST_LOST_WORDS) return false;
  const here = new TimeIndex(written);
  const otherwise = heard.filter((word) => !isShared(word) && here.near(word.start, SAME_PLACE_SECONDS));
  return otherwise.length * LOST_FOR_ONE_HEARD <= written.length;
}

function differences(
  written: readonly WrittenWord[],
  heard: readonly SpokenWord[],
  pairs: readonly Pair[],
): Difference[] {
  const isNext = ([word, match]: Pair, other: Pair | undefined) =>
    other !== undefined && Math.abs(word - other[0]) === 1 && Math.abs(match - other[1]) === 1;
  const isSame = (pair: Pair, index: number) =>
    isNext(pair, pairs[index - 1]) || isNext(pair, pairs[index + 1]);
  const single = new Set(
    pairs.filter((pair, index) => !isSame(pair, index)).map(([, match]) => heard[match]),
  );
  const edges: Pair[] = [[-1, -1], ...pairs.filter(isSame), [written.length, heard.length]];
  return edges.slice(1).flatMap(([word, match], index) => {
    const [lastWord, lastMatch] = edges[index] as Pair;
    return withoutPauses(written.slice(lastWord + 1, word)).map((words) => ({
      written: words,
      heard: heard.slice(lastMatch + 1, match),
      isShared: (one: SpokenWord) => single.has(one),
      from: heard[lastMatch]?.end ?? Number.NEGATIVE_INFINITY,
      to: heard[match]?.start ?? Number.POSITIVE_INFINITY,
    }));
  });
}

/** A few words here and there are no sentence. */
function withoutPauses(written: readonly WrittenWord[]): WrittenWord[][] {
  const stretches: WrittenWord[][] = [];
  for (const word of written) {
    const open = stretches.at(-1);
    if (open && word.start - (open.at(-1)?.end ?? 0) <= PAUSE_SECONDS) open.push(word);
    else stretches.push([word]);
  }
  return stretches;
}

const piecesOf = ({ written, from, to }: Difference) =>
  [...groupBy(written, ({ of }) => of)].map(([{ line }, words]) => {
    const times = words.flatMap(({ start, end }) => [start, end]).map((time) => clamp(time, from, to));
    return {
      word: words.map(({ word }) => word).join(' '),
      start: Math.min(...times),
      end: Math.max(...times),
      speaker: line.speaker,
    };
  });

/** Which voice of the pass most words of a line's speaker have. */
function voicesOfSpeakers(
  matches: ReadonlyArray<readonly [WrittenWord | undefined, SpokenWord | undefined]>,
): Map<string | undefined, string> {
  const bySpeaker = groupBy(matches, ([written]) => written?.of.line.speaker);
  return new Map(
    [...bySpeaker].flatMap(([speaker, words]) => {
      const voices = [...groupBy(words, ([, heard]) => heard?.speaker)];
      const [voice] = voices.find(([, same]) => same.length * 2 > words.length) ?? [];
      return voice === undefined ? [] : [[speaker, voice] as const];
    }),
  );
}
