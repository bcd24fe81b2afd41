import { finishWords, type TimedWord } from './timedWords.ts';
import { splitUnspaced } from './unspacedWords.ts';

const TRANSDUCER_FRAME_SECONDS = 0.08;
/** Whisper tells only where a piece begins; the ends that it reports wander at pauses. */
const WHISPER_LAST_PIECE_SECONDS = 0.3;
const WHISPER_SPECIAL_TOKEN = /^(\[_[A-Z_]+\d*\]|<\|.*\|>)$/;
const LONGEST_NOTE_WORDS = 6;

export interface SherpaResult {
  tokens?: string[];
  timestamps?: number[];
  durations?: number[];
}

interface WhisperToken {
  word?: string;
  /** Hundredths of a second; -1 where the server did not align it. */
  t_dtw?: number;
  start?: number;
}

interface WhisperResponse {
  segments?: Array<{ words?: WhisperToken[] }>;
}

/** What stands between two blanks, with the token that each of its letters came in. */
interface Piece extends TimedWord {
  letters: TimedWord[];
}

const pieceOf = (token: TimedWord): Piece => ({ ...token, letters: Array(token.word.length).fill(token) });

function addToken(piece: Piece, token: TimedWord): void {
  piece.word += token.word;
  piece.end = Math.max(piece.end, token.end);
  piece.letters.push(...pieceOf(token).letters);
}

/** Without blanks a piece may be all that was said in half a minute. */
function inWords({ letters, ...piece }: Piece): TimedWord[] {
  const words = splitUnspaced(piece.word);
  if (words.length === 1) return [piece];
  let end = 0;
  return words.map((word) => {
    const own = letters.slice(end, end + word.length);
    end += word.length;
    return { word, start: own[0]?.start ?? piece.start, end: Math.max(...own.map((token) => token.end)) };
  });
}

const isPunctuation = (text: string) => /^[\p{P}\p{S}]+$/u.test(text);
/** Some models put a space before it all the same. Before "$", "&" and "–" it belongs there. */
const closesWord = (text: string) =>
  isPunctuation(text) && /^[.,;:!?…。，、；：！？\p{Close_Punctuation}\p{Final_Punctuation}]/u.test(text);

export function sherpaTokensToWords(
  { tokens, timestamps, durations }: SherpaResult,
  offset = 0,
): TimedWord[] {
  const pieces: Piece[] = [];
  let followsSpace = false;
  for (const [index, token] of (tokens ?? []).entries()) {
    const time = timestamps?.[index];
    if (time === undefined || !Number.isFinite(time)) continue;
    const piece = token.replace(/^▁/, ' ');
    const text = piece.trim();
    const duration = durations?.[index] ?? 0;
    const end = time + (duration > 0 ? duration : TRANSDUCER_FRAME_SECONDS) + offset;
    const current = pieces.at(-1);
    const opensWord = (followsSpace || piece.startsWith(' ')) && !closesWord(text);
    followsSpace = text === '';
    if (text === '') continue;
    const heard = { start: time + offset, end, word: text };
    if (current && !opensWord) addToken(current, heard);
    else pieces.push(pieceOf(heard));
  }
  return finishWords(pieces.flatMap(inWords));
}

function timeOf({ t_dtw: aligned = -1, start }: WhisperToken): number | null {
  if (Number.isFinite(aligned) && aligned >= 0) return aligned / 100;
  return Number.isFinite(start) ? (start as number) : null;
}

/** Without what describes a sound: `[Music]`, `(birds chirping)`. */
function withoutNotes<Word extends { word: string }>(words: readonly Word[]): Word[] {
  const spoken: Word[] = [];
  for (let at = 0; at < words.length; at++) {
    const note = /^[[(]/.test(words[at]?.word ?? '') ? words.slice(at, at + LONGEST_NOTE_WORDS) : [];
    const end = note.findIndex(({ word }) => /[\])]\p{P}*$/u.test(word));
    if (end < 0) spoken.push(...words.slice(at, at + 1));
    else at += end;
  }
  return spoken;
}

/** Also without the signs for another speaker: `[ Silence ] >> Right.` */
export const withoutSoundNotes = (text: string): string =>
  withoutNotes(text.split(/\s+/).flatMap((word) => (/^>*$/.test(word) ? [] : { word })))
    .map(({ word }) => word)
    .join(' ');

/** What the server calls words are tokens. */
export function whisperTokensToWords({ segments }: WhisperResponse): TimedWord[] {
  const pieces: Piece[] = [];
  for (const token of (segments ?? []).flatMap((segment) => segment.words ?? [])) {
    const piece = token.word ?? '';
    const text = piece.trim();
    const time = timeOf(token);
    if (text === '' || time === null || WHISPER_SPECIAL_TOKEN.test(text)) continue;
    const current = pieces.at(-1);
    if (current && (!piece.startsWith(' ') || closesWord(text)))
      addToken(current, {
        start: time,
        end: isPunctuation(text) ? Number.NEGATIVE_INFINITY : time,
        word: text,
      });
    else pieces.push(pieceOf({ start: time, end: time, word: text }));
  }
  let start = Number.NEGATIVE_INFINITY;
  return finishWords(
    withoutNotes(pieces.flatMap(inWords)).map(({ word, ...times }) => {
      // At the edge of a window a time may fall behind the one before it.
      start = Math.max(start, times.start);
      return { start, end: Math.max(start, times.end) + WHISPER_LAST_PIECE_SECONDS, word };
    }),
  );
}
