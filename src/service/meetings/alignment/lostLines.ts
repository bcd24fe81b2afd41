import { clamp } from '../../../shared/clamp.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import { TRACKS } from '../../../shared/meetings/audioMeta.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { matchWords, retimeWords } from '../../../shared/meetings/words/retimeWords.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { blankBetween } from '../../../shared/meetings/words/unspacedWords.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { LATE_STAMP_SECONDS, type PlacedLine, sourceOf, writtenWords } from './placeLines.ts';
import type { SpokenWord } from './records.ts';
import { echoOf, type SamePlace, samePlaces } from './samePlaces.ts';
import type { SpeakerOf } from './unheardSpeakers.ts';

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

/** One side of the meeting, as the note has it and as the pass has heard it. */
interface Side {
  source: SpokenWord['source'];
  written: readonly WrittenWord[];
  heard: readonly SpokenWord[];
  same: readonly SamePlace[];
}

interface LostLine {
  /** As the pieces that one speaker said. */
  pieces: SpokenWord[];
  /** What the pass has of it. */
  replaces: SpokenWord[];
}

/**
 * The lines that a pass has passed over, or most of them. It is given half a minute at a time, of which a recogniser may
 * leave out whole sentences where two speak at once; and with loudspeakers it hears the others in the place of the user.
 * The live text comes from shorter pieces without that echo.
 */
export async function lostLines(
  lines: readonly PlacedLine[],
  heard: readonly SpokenWord[],
  unheard: SpeakerOf,
): Promise<LostLine[]> {
  const endStep = turnTaker();
  const inOrder = heard.toSorted((one, other) => one.start - other.start);
  const lost: LostLine[][] = [];
  for (const source of TRACKS) {
    const side = sideOf(source, lines, inOrder);
    await endStep();
    lost.push(lostOnSide(side, unheard));
    await endStep();
  }
  return lost.flat();
}

function lostOnSide(side: Side, unheard: SpeakerOf): LostLine[] {
  const lost = new Set(lostWords(side));
  if (lost.size === 0) return [];
  const voices = voicesOfSpeakers(side);
  const speakerOf: SpeakerOf = (line) => voices.get(line.speaker) ?? unheard(line);
  let next = 0;
  return [...groupBy(side.written, ({ line }) => line).values()].flatMap((words) => {
    const first = next;
    next += words.length;
    const isLost = words.filter((word) => lost.has(word)).length >= words.length * LEAST_LOST_SHARE;
    return isLost ? keepLine(words, first, side, speakerOf) : [];
  });
}

function sideOf(
  source: SpokenWord['source'],
  lines: readonly PlacedLine[],
  allHeard: readonly SpokenWord[],
): Side {
  const heard = allHeard.filter((word) => word.source === source);
  const isEcho = echoOf(allHeard.filter((word) => word.source !== source));
  const written = lines
    .filter((placed) => sourceOf(placed) === source)
    .map((placed) => writtenWords(placed).map((word): WrittenWord => ({ ...word, line: placed.line })))
    .flatMap((words) => (isEcho(words) ? [] : words));
  // A line may be stamped late, and behind a pause within it its words stand too early
  const same = samePlaces(written, heard, LATE_STAMP_SECONDS);
  return { source, written: retimeWords(written, heard, 0, LATE_STAMP_SECONDS), heard, same };
}

/** Between two places where both texts are surely the same, those for which the pass has nothing else. */
function lostWords({ written, heard, same }: Side): WrittenWord[] {
  const known = new Set(same.flatMap(({ match, isSure }) => (isSure ? heard[match] : [])));
  const isEarlier = heardEarlier(heard.filter((word) => !known.has(word)));
  const chance = new Set(same.filter(({ isSure }) => !isSure).map(({ match }) => heard[match]));
  const ends = { word: written.length, match: heard.length };
  let last = { word: -1, match: -1 };
  return [...same.filter(({ isSure }) => isSure), ends].flatMap((next) => {
    const words = written.slice(last.word + 1, next.word);
    const otherwise = heard.slice(last.match + 1, next.match).filter((word) => !chance.has(word));
    last = next;
    return withoutPauses(words)
      .filter(({ length }) => length >= LEAST_LOST_WORDS)
      .flatMap((stretch) => [...groupBy(stretch, ({ line }) => line).values()])
      .filter((inLine) => near(inLine, otherwise).length * LOST_FOR_ONE_HEARD <= inLine.length)
      .filter((inLine) => !isEarlier(inLine))
      .flat();
  });
}

/** Tells which words are only stamped late: these have them, and no other line does. */
function heardEarlier(others: readonly SpokenWord[]): (words: readonly WrittenWord[]) => boolean {
  const all = new TimeIndex(others);
  return (words) => {
    const [start = 0, end = 0] = [words[0]?.start, words.at(-1)?.end];
    const before = all.touching(start - LATE_STAMP_SECONDS, end);
    return matchWords(words, before, LATE_STAMP_SECONDS).length * 2 >= words.length;
  };
}

function near(words: readonly WrittenWord[], heard: readonly SpokenWord[]): SpokenWord[] {
  const here = new TimeIndex(words);
  return heard.filter(({ start }) => here.near(start, SAME_PLACE_SECONDS));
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

/** Puts a line, whose words begin at `first`, between what was heard before it and behind it. */
function keepLine(
  words: readonly WrittenWord[],
  first: number,
  { source, heard, same }: Side,
  speakerOf: SpeakerOf,
): LostLine {
  const end = first + words.length;
  const inLine = same.filter(({ word }) => word >= first && word < end);
  const sure = inLine.filter(({ isSure }) => isSure);
  const said = heard.slice(sure[0]?.match ?? 0, (sure.at(-1)?.match ?? -1) + 1);
  const before = same.findLast(({ word, isSure }) => isSure && word < first)?.match ?? -1;
  const after = same.find(({ word, isSure }) => isSure && word >= end)?.match ?? heard.length;
  const placed = (time = 0) => clamp(time, heard[before]?.end ?? -Infinity, heard[after]?.start ?? Infinity);
  const matches = new Map(sure.map(({ word, match }) => [word - first, heard[match]]));
  const pieces: SpokenWord[] = [];
  let speaker = said[0]?.speaker ?? speakerOf(words[0]?.line ?? { source });
  for (const [at, { word, ...time }] of words.entries()) {
    const match = matches.get(at);
    speaker = match?.speaker ?? speaker;
    const open = pieces.at(-1);
    const end = Math.max(open?.end ?? -Infinity, placed(time.end));
    if (open?.speaker === speaker)
      Object.assign(open, { word: open.word + blankBetween(words[at - 1]?.word ?? '', word) + word, end });
    else {
      const start = Math.max(open?.start ?? -Infinity, match && open ? match.start : placed(time.start));
      // Within a longer line, the next pass would find too little of this one lost
      pieces.push({ word, start, end: Math.max(start, end), source, speaker, isLine: true });
    }
  }
  const speakers = new Set(pieces.map((piece) => piece.speaker));
  const scraps = near(words, heard.slice(before + 1, after)).filter((word) => speakers.has(word.speaker));
  return {
    pieces,
    replaces: [...said, ...scraps, ...inLine.flatMap(({ match }) => heard[match] ?? [])],
  };
}

/** Which voice of the pass most words of a line's speaker have. */
function voicesOfSpeakers({ written, heard, same }: Side): Map<string | undefined, string> {
  const bySpeaker = groupBy(same, ({ word }) => written[word]?.line.speaker);
  return new Map(
    [...bySpeaker].flatMap(([speaker, words]) => {
      const voices = [...groupBy(words, ({ match }) => heard[match]?.speaker)];
      const [voice] = voices.find(([, ofVoice]) => ofVoice.length * 2 > words.length) ?? [];
      return voice === undefined ? [] : [[speaker, voice] as const];
    }),
  );
}
