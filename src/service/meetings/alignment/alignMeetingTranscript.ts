/*
 * Merges the call's track and the microphone's into one list of words with speakers, and leaves
 * out what the microphone merely heard of the call. The microphone's times are first moved to the
 * call's clock by the difference of the two starts, then brought in step with the call by the lag
 * of the echo, and only then can a judge compare levels and words. Its verdict makes a word the
 * user's or a room voice's, gives it to the call, or drops it. The remaining words of both sides
 * are sorted by start and joined into paragraphs. The steps must run in this order, as the later
 * ones use what the earlier ones found.
 */
import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { secondsBetween } from '../../../shared/meetings/audioMeta.ts';
import { TimeIndex } from '../../../shared/meetings/timeIndex.ts';
import { YOU_SPEAKER_KEY } from '../../../shared/meetings/transcript/segmentFields.ts';
import { isAudible, levelsBetween } from '../../../shared/meetings/words/loudness.ts';
import { endsSentence, onsetOf, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { mapInTurns, turnTaker } from '../../core/inTurns.ts';
import { CallWords } from './callWords.ts';
import { EchoLag } from './echoLag.ts';
import { shiftLevels } from './levels.ts';
import { MicrophoneJudge } from './microphoneJudge.ts';
import { paragraphsOf } from './paragraphs.ts';
import {
  type AlignedTranscript,
  type AlignerTrackInput,
  REMOTE_UNKNOWN,
  type SpokenWord,
} from './records.ts';
import { foldNegligibleClusters } from './trueVoices.ts';

const SPEAKER_LOOKUP_SLACK_SECONDS = 2;
/**
 * Added to the later of the hang-up and the end of the last call word: 40 and 20.3 seconds give an
 * end at 42.
 */
const CALL_END_GRACE_SECONDS = 2;
/** Whoever answers at once drowns the last words of the question's echo. */
const MOST_DROWNED_WORDS = 2;
/**
 * Measured from start to start, between a word and the one after it.
 */
const ANSWERS_AT_ONCE_SECONDS = 0.5;

const NO_TRACK: AlignerTrackInput = { words: [], segments: [], loudness: [] };

/** In a room the computer only chimes now and then, and no word is an echo of that. */
const callOf = (system: AlignerTrackInput): AlignerTrackInput =>
  system.words.length + system.segments.length > 0 ? system : { ...system, loudness: [] };

/**
 * Decides word by word who said what in one recording, from the words, voices and levels of its two tracks. When the
 * call was hung up, in epoch milliseconds, is no guess from its silence: others listen, and a computer also chimes.
 */
export async function alignMeetingTranscript(
  tracks: Partial<Record<MeetingTrackKind, AlignerTrackInput | null>>,
  hungUpAt?: number,
): Promise<AlignedTranscript> {
  const [system, mic] = [callOf(tracks.system ?? NO_TRACK), tracks.mic ?? NO_TRACK];
  const endStep = turnTaker();
  const offset = secondsBetween(system.startedAt ?? null, mic.startedAt ?? null);
  const shifted = <Span extends { start: number; end: number }>(span: Span): Span => ({
    ...span,
    start: span.start + offset,
    end: span.end + offset,
  });
  // Voices with too little speech are folded away before the lookup, so that a cough's cluster can
  // never be the nearest turn to a word.
  const callTurns = new TimeIndex(foldNegligibleClusters(system.segments));
  const onTheCall = (word: TimedWord): SpokenWord => {
    const turn = callTurns.near(onsetOf(word), SPEAKER_LOOKUP_SLACK_SECONDS);
    return { ...word, source: 'system', speaker: turn ? `remote_${turn.speaker}` : REMOTE_UNKNOWN };
  };
  // A word over silence is an invention of the recogniser.
  const callWords = system.words.filter(({ start, end }) =>
    levelsBetween(system.loudness, start, end).some(isAudible),
  );
  const known = new CallWords(callWords);
  // Words and levels have to move by the same offset, or a word would be judged by the sound of
  // another moment.
  const heard = { words: mic.words.map(shifted), levels: shiftLevels(mic.loudness, offset) };
  await endStep();
  const lag = await EchoLag.find({ words: callWords, levels: system.loudness }, known, heard);
  const micLevels = lag.levelsInStep(heard.levels);
  await endStep();
  const judge = new MicrophoneJudge({
    systemLevels: system.loudness,
    micLevels,
    micTurns: mic.segments.map(shifted).map(lag.inStep),
    callWords: known,
  });
  await endStep();
  const echoes: SpokenWord[] = [];
  // This and `drowned` carry over from one word to the next, so the words must be judged one after
  // the other and in order.
  let echoBefore: TimedWord | undefined;
  let drowned = 0;
  /** Their time holds the answer already, so their level tells nothing. */
  const isDrownedEcho = (word: TimedWord, next: TimedWord | undefined): boolean => {
    // A drowned echo has to continue an echo whose sentence is still open, and no more than two
    // may follow each other. That leaves an answer such as "Please." alone once "us?" has closed
    // the question.
    if (!echoBefore || endsSentence(echoBefore) || drowned === MOST_DROWNED_WORDS) return false;
    if (!next || next.start - word.start > ANSWERS_AT_ONCE_SECONDS) return false;
    const inStep = lag.inStep(word);
    return known.hasBoth(echoBefore, inStep) || known.hasBoth(inStep, lag.inStep(next));
  };
  const judged = await mapInTurns(heard.words, (word, index): SpokenWord[] => {
    const inStep = lag.inStep(word);
    const byLevel = judge.judge(inStep);
    // Only a word that its level gives to somebody at the microphone can be a drowned echo; the
    // other verdicts stand as they are.
    const isDrowned = typeof byLevel === 'object' && isDrownedEcho(word, heard.words[index + 1]);
    const verdict = isDrowned ? 'bleed' : byLevel;
    drowned = isDrowned ? drowned + 1 : 0;
    echoBefore = verdict === 'bleed' ? inStep : undefined;
    // The user's word keeps its time on the call's clock without the correction for the lag, which
    // holds for the echo alone. A word credited to the call takes the corrected time and carries
    // what the microphone heard as `echo`.
    if (typeof verdict === 'object') return [{ ...word, ...verdict, source: 'mic' }];
    const echo: SpokenWord = { ...word, source: 'mic', speaker: YOU_SPEAKER_KEY };
    if (verdict === 'missed-call-word') return [{ ...onTheCall(inStep), echo }];
    echoes.push(echo);
    return [];
  });
  const micWords = judged.flat();
  await endStep();
  // The filter must come before `onTheCall`, which makes new objects: `farEndEchoes` is asked for
  // the very words that are in `callWords`.
  const words = [...callWords.filter((word) => !judge.farEndEchoes.has(word)).map(onTheCall), ...micWords];
  words.sort((first, second) => first.start - second.start);

  const lastHeard = callWords.at(-1);
  // Without a time of hanging up, or without an audible word of the call, there is no end and no
  // word counts as after it.
  const callEndedAt =
    hungUpAt !== undefined && lastHeard
      ? Math.max(secondsBetween(system.startedAt ?? null, hungUpAt), lastHeard.end) + CALL_END_GRACE_SECONDS
      : null;
  const isAfterCall = ({ start }: TimedWord) => callEndedAt !== null && start >= callEndedAt;
  // A microphone word yields one word or none, so the difference in length is the number dropped.
  const stats = {
    bleedDropped: mic.words.length - micWords.length,
    bleedCredited: micWords.filter(({ source }) => source === 'system').length,
    silentDropped: system.words.length - callWords.length,
    afterCall: words.filter(isAfterCall).length,
    ...(judge.farEndEchoes.size > 0 && { farEndEchoDropped: judge.farEndEchoes.size }),
    coupling: judge.coupling.usual,
  };
  // Start and end are expected on the call's clock: only the lag is applied here, not the offset
  // between the two starts.
  const isOnlyEcho = (start: number, end: number) => judge.isOnlyEcho(lag.inStep({ start, end }));
  return { segments: paragraphsOf(words, isAfterCall), callEndedAt, echoes, isOnlyEcho, stats };
}
