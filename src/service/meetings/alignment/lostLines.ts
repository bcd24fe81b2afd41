import { clamp } from '../../../shared/clamp.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { TRACKS } from '../../../shared/meetings/audioMeta.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { type PlacedLine, sourceOf, writtenWords } from './placeLines.ts';
import { type SpokenWord, UNHEARD_SPEAKER } from './records.ts';
import { isEchoOf, type SamePlace, samePlaces } from './samePlaces.ts';

/** Fewer are another hearing of the same sound, or a slip of the live text. */
const LEAST_LOST_WORDS = 5;
/** Where a pass has heard more than one for so many, it has heard them otherwise. */
const LOST_FOR_ONE_HEARD = 3;
/** Of a line. With less, what the pass has of it reads better. */
const LEAST_LOST_SHARE = 1 / 3;
/** A word's place in a live line is a guess. */
const SAME_PLACE_SECONDS = 2;
const PAUSE_SECONDS = 4;

interface WrittenWord extends TimedWord {
  line: PlacedLine['line'];
}

interface LostLines {
  lost: SpokenWord[];
  /** The heard words that stand in them, too. */
  replaced: Set<SpokenWord>;
}

/**
 * The lines that a pass has passed over, or most of them. It is given half a minute at a time, of which a recogniser may
 * leave out whole sentences where two speak at once; and with loudspeakers it hears the others in the place of the user.
 * The live text comes from shorter pieces without that echo.
 */
export function lostLines(lines: readonly PlacedLine[], heard: readonly SpokenWord[]): LostLines {
  const found: LostLines = { lost: [], replaced: new Set() };
  const inOrder = heard.toSorted((one, other) => one.start - other.start);
  for (const source of TRACKS) {
    const own = inOrder.filter((word) => word.source === source);
    const others = inOrder.filter((word) => word.source !== source);
    const written = lines
      .filter((placed) => sourceOf(placed) === source)
      .map((placed) => writtenWords(placed).map((word): WrittenWord => ({ ...word, line: placed.line })))
      .flatMap((words) => (isEchoOf(others, words) ? [] : words));
    const pairs = samePlaces(written, own);
    const lost = new Set(lostWords(written, own, pairs));
    if (lost.size === 0) continue;
    const voices = voicesOfSpeakers(pairs.map(({ word, match }) => [written[word], own[match]]));
    let first = 0;
    for (const words of groupBy(written, ({ line }) => line).values()) {
      const [from, to] = [first, first + words.length];
      first = to;
      if (words.filter((word) => lost.has(word)).length < words.length * LEAST_LOST_SHARE) continue;
      const inLine = pairs.filter(({ word }) => word >= from && word < to);
      const sure = inLine.filter(({ isSure }) => isSure).map(({ match }) => match);
      const said = own.slice(sure[0] ?? 0, (sure.at(-1) ?? -1) + 1);
      const before = pairs.findLast(({ word, isSure }) => isSure && word < from)?.match ?? -1;
      const after = pairs.find(({ word, isSure }) => isSure && word >= to)?.match ?? own.length;
      const placed = (time = 0) => clamp(time, own[before]?.end ?? -Infinity, own[after]?.start ?? Infinity);
      const speaker = said[0]?.speaker ?? voices.get(words[0]?.line.speaker) ?? UNHEARD_SPEAKER[source];
      const here = new TimeIndex(words);
      // A word or two that are left of the sentence
      const rest = own
        .slice(before + 1, after)
        .filter((word) => word.speaker === speaker && here.near(word.start, SAME_PLACE_SECONDS));
      for (const word of [...said, ...rest, ...inLine.map(({ match }) => own[match])])
        if (word) found.replaced.add(word);
      found.lost.push({
        word: words.map(({ word }) => word).join(' '),
        start: placed(words[0]?.start),
        end: placed(words.at(-1)?.end),
        source,
        speaker,
      });
    }
  }
  return found;
}

/** Between two places where both texts are surely the same, those for which the pass has nothing else. */
function lostWords(
  written: readonly WrittenWord[],
  heard: readonly SpokenWord[],
  pairs: readonly SamePlace[],
): WrittenWord[] {
  const chance = new Set(pairs.filter(({ isSure }) => !isSure).map(({ match }) => heard[match]));
  const ends = { word: written.length, match: heard.length };
  let last = { word: -1, match: -1 };
  return [...pairs.filter(({ isSure }) => isSure), ends].flatMap((next) => {
    const words = written.slice(last.word + 1, next.word);
    const otherwise = heard.slice(last.match + 1, next.match).filter((word) => !chance.has(word));
    last = next;
    return withoutPauses(words)
      .filter(({ length }) => length >= LEAST_LOST_WORDS)
      .flatMap((stretch) => [...groupBy(stretch, ({ line }) => line).values()])
      .filter((inLine) => {
        const here = new TimeIndex(inLine);
        const heardHere = otherwise.filter(({ start }) => here.near(start, SAME_PLACE_SECONDS));
        return heardHere.length * LOST_FOR_ONE_HEARD <= inLine.length;
      })
      .flat();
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

/** Which voice of the pass most words of a line's speaker have. */
function voicesOfSpeakers(
  matches: ReadonlyArray<readonly [WrittenWord | undefined, SpokenWord | undefined]>,
): Map<string | undefined, string> {
  const bySpeaker = groupBy(matches, ([written]) => written?.line.speaker);
  return new Map(
    [...bySpeaker].flatMap(([speaker, words]) => {
      const voices = [...groupBy(words, ([, heard]) => heard?.speaker)];
      const [voice] = voices.find(([, same]) => same.length * 2 > words.length) ?? [];
      return voice === undefined ? [] : [[speaker, voice] as const];
    }),
  );
}
