import { finishWords, type TimedWord } from './timedWords.ts';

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

const isPunctuation = (text: string) => /^[\p{P}\p{S}]+$/u.test(text);
/** Some models put a space before it all the same. Before "$", "&" and "–" it belongs there. */
const closesWord = (text: string) =>
  isPunctuation(text) && /^[.,;:!?…。，、；：！？\p{Close_Punctuation}\p{Final_Punctuation}]/u.test(text);

export function sherpaTokensToWords(
  { tokens, timestamps, durations }: SherpaResult,
  offset = 0,
): TimedWord[] {
  const words: TimedWord[] = [];
  let followsSpace = false;
  for (const [index, token] of (tokens ?? []).entries()) {
    const time = timestamps?.[index];
    if (time === undefined || !Number.isFinite(time)) continue;
    const piece = token.replace(/^▁/, ' ');
    const text = piece.trim();
    const duration = durations?.[index] ?? 0;
    const end = time + (duration > 0 ? duration : TRANSDUCER_FRAME_SECONDS) + offset;
    const current = words.at(-1);
    const opensWord = (followsSpace || piece.startsWith(' ')) && !closesWord(text);
    followsSpace = text === '';
    if (text === '') continue;
    if (current && !opensWord)
      Object.assign(current, { word: current.word + text, end: Math.max(current.end, end) });
    else words.push({ start: time + offset, end, word: text });
  }
  return finishWords(words);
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
  const words: Array<{ start: number; lastPiece: number; word: string }> = [];
  for (const token of (segments ?? []).flatMap((segment) => segment.words ?? [])) {
    const piece = token.word ?? '';
    const text = piece.trim();
    const time = timeOf(token);
    if (text === '' || time === null || WHISPER_SPECIAL_TOKEN.test(text)) continue;
    const current = words.at(-1);
    if (current && (!piece.startsWith(' ') || closesWord(text))) {
      current.word += text;
      if (!isPunctuation(text)) current.lastPiece = Math.max(current.lastPiece, time);
    } else words.push({ start: time, lastPiece: time, word: text });
  }
  let start = Number.NEGATIVE_INFINITY;
  return finishWords(
    withoutNotes(words).map(({ word, ...times }) => {
      // At the edge of a window a time may fall behind the one before it.
      start = Math.max(start, times.start);
      return { start, end: Math.max(start, times.lastPiece) + WHISPER_LAST_PIECE_SECONDS, word };
    }),
  );
}
