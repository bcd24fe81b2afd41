import { countLeading } from '../../../shared/countLeading.ts';
import { FRAME_SECONDS, levelsBetween } from '../../../shared/meetings/words/loudness.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { mapInTurns } from '../../core/inTurns.ts';
import type { CallWords } from './callWords.ts';
import { type Levels, median } from './levels.ts';

const LARGEST_LAG_SECONDS = 5;
/** As closely as a recogniser places one sound twice. */
const TOLERANCE_SECONDS = 0.25;
const RUN_WORDS = 3;
/** Fewer copies are the user, who reads a number back. */
const LEAST_COPIES = 12;
const LEAST_COPIED_SHARE = 0.25;
const NEIGHBOURS = 2;
/** The levels of an echo differ from the call's by the same all along, but for this much. */
const LARGEST_MISFIT_DB = 2.5;
const COMPARED_SECONDS = 3;
/** In frames: a word's time is no more exact than that. */
const SHIFTS = [0, -1, 1, -2, 2, -3, 3];
/** A sentence's lag holds from the pause before it. */
const LEAD_SECONDS = 1;

interface Track {
  words: readonly TimedWord[];
  levels: Levels;
}

interface Copy {
  /** Of the call's word. */
  start: number;
  lag: number;
}

const onCall = ({ start }: Copy) => start;
const atMicrophone = ({ start, lag }: Copy) => start + lag;

/** Where the microphone has some words of the call once more, at the same pace and no louder. */
async function findCopies(call: Track, callWords: CallWords, mic: Track): Promise<Copy[]> {
  const copies = await mapInTurns(mic.words, ({ word, start }, index) => {
    const run = mic.words.slice(index, index + RUN_WORDS);
    const end = run[RUN_WORDS - 1]?.end;
    if (end === undefined) return [];
    const peak = (levels: Levels, lag: number) => Math.max(...levelsBetween(levels, start - lag, end - lag));
    return callWords
      .sameNear(word, start, LARGEST_LAG_SECONDS)
      .map((cause) => ({ start: cause.start, lag: start - cause.start }))
      .filter(
        ({ lag }) =>
          run.every(
            (next) => callWords.sameNear(next.word, next.start - lag, TOLERANCE_SECONDS).length > 0,
          ) && peak(mic.levels, 0) <= peak(call.levels, lag),
      );
  });
  return copies.flat();
}

/** A word that comes back twice is an echo, and then the user who repeats it. */
function nearestCopies(copies: readonly Copy[]): Copy[] {
  const nearest = new Map<number, Copy>();
  for (const copy of copies) {
    const other = nearest.get(copy.start);
    if (!other || Math.abs(copy.lag) < Math.abs(other.lag)) nearest.set(copy.start, copy);
  }
  return copies.filter((copy) => nearest.get(copy.start) === copy);
}

/** Who repeats the call's words, as in a lesson, has a melody of their own. */
function misfitOf({ start, lag }: Copy, call: Levels, mic: Levels): number {
  const [from, to] = [start, start + COMPARED_SECONDS];
  const said = levelsBetween(call, from, to);
  const misfits = SHIFTS.map((shift) => {
    const delay = lag + shift * FRAME_SECONDS;
    const heard = levelsBetween(mic, from + delay, to + delay);
    const differences = said.flatMap((level, frame) => {
      const other = heard[frame];
      return other === undefined ? [] : other - level;
    });
    const usual = median(differences) ?? 0;
    return median(differences.map((difference) => Math.abs(difference - usual))) ?? 0;
  });
  return Math.min(...misfits);
}

/**
 * A busy machine loses or holds back samples, and the echo then lies seconds away from its cause, where it would pass
 * for the user's own talk. This puts the microphone's track in step with the call's again.
 */
export class EchoLag {
  readonly #copies: Copy[];

  static async find(call: Track, callWords: CallWords, mic: Track): Promise<EchoLag> {
    const copies = nearestCopies(await findCopies(call, callWords, mic));
    if (copies.length < Math.max(LEAST_COPIES, call.words.length * LEAST_COPIED_SHARE))
      return new EchoLag([]);
    const late = copies.filter(({ lag }) => Math.abs(lag) > TOLERANCE_SECONDS);
    const misfits = await mapInTurns(late, (copy) => misfitOf(copy, call.levels, mic.levels));
    return new EchoLag((median(misfits) ?? 0) <= LARGEST_MISFIT_DB ? copies : []);
  }

  private constructor(copies: readonly Copy[]) {
    this.#copies = copies.map(({ start }, index) => {
      const around = copies.slice(Math.max(0, index - NEIGHBOURS), index + NEIGHBOURS + 1);
      const lag = median(around.map((copy) => copy.lag)) ?? 0;
      return { start, lag: Math.abs(lag) > TOLERANCE_SECONDS ? lag : 0 };
    });
  }

  levelsInStep(levels: Levels): Levels {
    if (this.#copies.length === 0) return levels;
    return Array.from({ length: levels.length + LARGEST_LAG_SECONDS / FRAME_SECONDS }, (_, frame) => {
      const lag = this.#lagAt(frame * FRAME_SECONDS, onCall);
      return levels[frame + Math.round(lag / FRAME_SECONDS)];
    });
  }

  readonly inStep = <Span extends { start: number; end: number }>(span: Span): Span => {
    const lag = this.#lagAt(span.start, atMicrophone);
    return { ...span, start: span.start - lag, end: span.end - lag };
  };

  /** That of the last copy before it, or else of the first. */
  #lagAt(time: number, timeOf: (copy: Copy) => number): number {
    const passed = countLeading(this.#copies, (copy) => timeOf(copy) <= time + LEAD_SECONDS);
    return this.#copies[Math.max(0, passed - 1)]?.lag ?? 0;
  }
}
