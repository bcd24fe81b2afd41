import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { YOU_SPEAKER_KEY } from '../../../shared/meetings/transcript/segmentFields.ts';
import {
  FRAME_SECONDS,
  isAudible,
  levelsBetween,
  SILENT_DBFS,
} from '../../../shared/meetings/words/loudness.ts';
import { onsetOf, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import type { CallWords } from './callWords.ts';
import { Coupling, type Levels, median, ownLevel } from './levels.ts';
import { ROOM_PREFIX } from './records.ts';
import { RoomEcho } from './roomEcho.ts';
import { microphoneVoices } from './trueVoices.ts';

const TALK_OVER_MARGIN_DB = 10;
const FAR_END_ECHO_MARGIN_DB = 10;
/** An echo alone differs by less. A "Yes." in the midst of the others' talk may stand out by no more than 8. */
const ONLY_ECHO_MARGIN_DB = 5;
const MAX_JUDGED_WORD_SECONDS = 0.6;
const SAME_MOMENT_SECONDS = 0.25;
const SAME_SOUND_WINDOW_SECONDS = 0.4;
const ECHO_WORD_WINDOW_SECONDS = 1;
const BLEED_MATCH_WINDOW_SECONDS = 1.5;
const ECHO_AUDIO_SLACK_SECONDS = 0.6;
const ECHO_AUDIO_LOOKAHEAD_SECONDS = 0.1;
const TAIL_ECHO_LEAD_SECONDS = 0.2;
const TAIL_ECHO_GAP_SECONDS = 0.5;
const ROOM_VOICE_REACH_SECONDS = 0.5;

const SILENCE = Number.NEGATIVE_INFINITY;

/** A copy of what the call's track has, a word of the call that its track lacks, or a word spoken at the microphone. */
export type Verdict = 'bleed' | 'missed-call-word' | { speaker: string };

/** All on the timeline of the system track. */
interface Session {
  systemLevels: readonly number[];
  micLevels: Levels;
  micTurns: readonly DiarizationSegment[];
  callWords: CallWords;
}

const peak = (levels: Levels, from: number, to: number) => Math.max(...levelsBetween(levels, from, to));
const typical = (levels: Levels, from: number, to: number) =>
  median(levelsBetween(levels, from, to)) ?? SILENCE;
const judgedEnd = ({ start, end }: TimedWord) => Math.min(end, start + MAX_JUDGED_WORD_SECONDS);

/** Without headphones the microphone hears the call too. Tells for each of its words where it was spoken. */
export class MicrophoneJudge {
  readonly coupling: Coupling;
  /** Words of the call that are the user's own voice, played back by the far end. */
  readonly farEndEchoes = new Set<TimedWord>();
  readonly #session: Session;
  readonly #turns: TimeIndex<DiarizationSegment>;
  readonly #voices: ReturnType<typeof microphoneVoices>;
  readonly #echo: RoomEcho;
  readonly #ownLevel: number | null;
  readonly #hasCall: boolean;

  constructor(session: Session) {
    const { systemLevels, micLevels, micTurns } = session;
    this.#session = session;
    this.coupling = new Coupling(systemLevels, micLevels);
    this.#echo = new RoomEcho(systemLevels, micLevels, this.coupling);
    this.#turns = new TimeIndex(micTurns);
    this.#voices = microphoneVoices(micTurns, systemLevels);
    this.#ownLevel = ownLevel(systemLevels, micLevels);
    this.#hasCall = systemLevels.some(isAudible);
  }

  judge(heard: TimedWord): Verdict {
    const onset = onsetOf(heard);
    if (!this.#hasCall) return this.#spokenAt(onset);
    // The microphone is open first, and then only the voice tells whether the loudspeakers played
    if (heard.end < 0) return this.#isOfCall(onset) ? 'missed-call-word' : this.#spokenAt(onset);
    const { callWords } = this.#session;
    const word = { ...heard, end: judgedEnd(heard) };
    if (this.#isTwin(word) || this.#isTailEcho(word)) return 'bleed';
    const isOwnSound = () => this.#standsOutFromCall(word) && !this.#echo.explains(onset, word.end);
    if (this.#soundsLikeEcho(word)) {
      const isKnown =
        callWords.sameNear(word.word, word.start, ECHO_WORD_WINDOW_SECONDS).length > 0 ||
        callWords.anyNear(word.start, SAME_SOUND_WINDOW_SECONDS);
      if (isKnown) return 'bleed';
      // Whoever answers at once begins while the call's last word could still ring.
      if (!isOwnSound()) return 'missed-call-word';
    }
    // A recogniser makes words of an echo's last trace, and places them where the call is quiet again.
    if (this.#isSilent(onset, word.end)) return 'bleed';
    if (isOwnSound()) return this.#spokenAt(onset);
    return callWords.anyNear(word.start, BLEED_MATCH_WINDOW_SECONDS) ? 'bleed' : 'missed-call-word';
  }

  isOnlyEcho({ start, end }: Pick<TimedWord, 'start' | 'end'>): boolean {
    return this.#echo.explains(start, end, ONLY_ECHO_MARGIN_DB);
  }

  /** One sound on both tracks belongs to the call, unless the microphone has it much louder. */
  #isTwin(word: TimedWord): boolean {
    const { micLevels, systemLevels, callWords } = this.#session;
    const distance = (copy: TimedWord) => Math.abs(copy.start - word.start);
    const [twin] = callWords
      .sameNear(word.word, word.start, SAME_MOMENT_SECONDS)
      .toSorted((first, second) => distance(first) - distance(second));
    if (!twin) return false;
    // A word's time trails its sound, so that of a last word may hold nothing but its dying away
    const inCall = peak(systemLevels, twin.start - ECHO_AUDIO_SLACK_SECONDS, judgedEnd(twin));
    const lead = peak(micLevels, word.start, word.end) - inCall;
    if (!(lead >= FAR_END_ECHO_MARGIN_DB)) return true;
    this.farEndEchoes.add(twin);
    return false;
  }

  #isTailEcho({ start, end, word }: TimedWord): boolean {
    const { micLevels, systemLevels, callWords } = this.#session;
    const followsCopy = callWords
      .sameAs(word)
      .some(
        (copy) => copy.end - TAIL_ECHO_LEAD_SECONDS <= start && start <= copy.end + TAIL_ECHO_GAP_SECONDS,
      );
    if (!followsCopy) return false;
    const echo = peak(systemLevels, start - ECHO_AUDIO_SLACK_SECONDS, start) + this.#couplingAt(start);
    return typical(micLevels, start, end) <= echo + TALK_OVER_MARGIN_DB;
  }

  #soundsLikeEcho({ start, end }: TimedWord): boolean {
    const { micLevels, systemLevels } = this.#session;
    const cause = peak(systemLevels, start - ECHO_AUDIO_SLACK_SECONDS, end + ECHO_AUDIO_LOOKAHEAD_SECONDS);
    const [echo, level] = [cause + this.#couplingAt(start), typical(micLevels, start, end)];
    if (!isAudible(cause) || level > echo + TALK_OVER_MARGIN_DB) return false;
    const voice = this.#turns.near((start + end) / 2, 0)?.speaker;
    if (voice !== undefined && !this.#voices.room.has(voice)) return voice !== this.#voices.user;
    const own = this.#ownLevel;
    return level <= (own !== null && own > echo ? (own + echo) / 2 : echo + TALK_OVER_MARGIN_DB);
  }

  #isSilent(from: number, to: number): boolean {
    const levels = levelsBetween(this.#session.micLevels, from, to);
    return levels.length > 0 && levels.every((level) => level <= SILENT_DBFS);
  }

  #standsOutFromCall({ start, end }: TimedWord): boolean {
    const { micLevels, systemLevels } = this.#session;
    const call = levelsBetween(systemLevels, start, end);
    if (call.length === 0 || call.filter(isAudible).length < call.length / 2) return true;
    const echo = typical(systemLevels, start, end) + this.#couplingAt(start);
    return typical(micLevels, start, end) > echo + TALK_OVER_MARGIN_DB;
  }

  #couplingAt(seconds: number): number {
    return this.coupling.at(seconds / FRAME_SECONDS);
  }

  #isOfCall(time: number): boolean {
    const voice = this.#turns.near(time, 0)?.speaker;
    return voice !== undefined && voice !== this.#voices.user && !this.#voices.room.has(voice);
  }

  #spokenAt(time: number): Verdict {
    const voice = this.#turns.near(time, ROOM_VOICE_REACH_SECONDS)?.speaker;
    return {
      speaker: voice !== undefined && this.#voices.room.has(voice) ? ROOM_PREFIX + voice : YOU_SPEAKER_KEY,
    };
  }
}
