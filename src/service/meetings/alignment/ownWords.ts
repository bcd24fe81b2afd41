import { endsSentence, onsetOf, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { type PlacedLine, sourceOf, writtenWords } from './placeLines.ts';
import type { AlignedTranscript, SpokenWord } from './records.ts';
import { echoOf, samePlaces } from './samePlaces.ts';

/** Of a sentence. The echo canceller leaves little more of the user's voice where others are as loud. */
const LEAST_KNOWN_WORDS = 3;
const PAUSE_SECONDS = 1;

/**
 * With loudspeakers, words that the user says while others speak can't be told from their echo, and are left out or taken
 * for the call's. The live text was heard without the echo: sentences that it has as the user's are theirs.
 */
export async function withOwnWords(
  lines: readonly PlacedLine[],
  heard: readonly SpokenWord[],
  echoes: readonly SpokenWord[],
  isOnlyEcho: Required<AlignedTranscript>['isOnlyEcho'],
): Promise<readonly SpokenWord[]> {
  const endStep = turnTaker();
  const doubtful = new Set([...echoes, ...heard.flatMap(({ echo }) => echo ?? [])]);
  if (doubtful.size === 0) return heard;
  const inOrder = (words: readonly SpokenWord[]) => words.toSorted((one, other) => one.start - other.start);
  const call = inOrder(heard.filter(({ source, echo }) => source === 'system' && !echo));
  const isEcho = echoOf(call);
  const track = inOrder([...heard.filter(({ source }) => source === 'mic'), ...doubtful]);
  const found = (written: readonly TimedWord[]) =>
    samePlaces(written, track).flatMap(({ match, isSure }) => (isSure ? (track[match] ?? []) : []));
  const textOf = (source: SpokenWord['source']) =>
    lines.filter((placed) => sourceOf(placed) === source).map(writtenWords);
  const users = new Set(found(textOf('mic').flatMap((words) => (isEcho(words) ? [] : words))));
  await endStep();
  if (users.size === 0) return heard;
  const onTheCall = found(call);
  await endStep();
  const others = new Set([...onTheCall, ...found(textOf('system').flat())]);
  await endStep();
  const isNoEcho = (word: SpokenWord) => !others.has(word) || !isOnlyEcho(onsetOf(word), word.end);
  const own = sentencesOf(track).flatMap((sentence) => {
    const ofUser = sentence.filter((word) => users.has(word) || !others.has(word));
    // Until the canceller knows the room, the live text has the others' first words behind the user's last
    const left = ofUser.slice(ofUser.findIndex(isNoEcho), ofUser.findLastIndex(isNoEcho) + 1);
    const known = left.filter((word) => users.has(word));
    return known.length >= Math.min(LEAST_KNOWN_WORDS, left.length / 2) ? left : [];
  });
  const taken = new Set(own.filter((word) => doubtful.has(word)));
  if (taken.size === 0) return heard;
  return inOrder([...heard.filter(({ echo }) => !echo || !taken.has(echo)), ...taken]);
}

function sentencesOf(words: readonly SpokenWord[]): SpokenWord[][] {
  const sentences: SpokenWord[][] = [];
  for (const word of words) {
    const last = sentences.at(-1)?.at(-1);
    if (last && !endsSentence(last) && word.start - last.end <= PAUSE_SECONDS) sentences.at(-1)?.push(word);
    else sentences.push([word]);
  }
  return sentences;
}
