/*
 * Runs the helper programs on a WAV file and turns what they print into timed words or speaker
 * segments. All three functions go through runHelper, which gets the caller's signal. qwenWords
 * may run two programs in turn: Qwen for the words, then builtInWords for better times.
 */
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { listOf } from '../../../shared/looseJson.ts';
import { retimeWords } from '../../../shared/meetings/words/retimeWords.ts';
import {
  baseLanguage,
  finishWords,
  isTimedWord,
  SAMPLE_RATE,
  type TimedWord,
} from '../../../shared/meetings/words/timedWords.ts';
import { planChunks } from '../../../shared/speech/planChunks.ts';
import type { BuiltInHelper, RunOptions } from './engineDeps.ts';
import { lastRecord, runHelper } from './runHelper.ts';
import { wavOnDisk } from './wavFiles.ts';

export interface SpeakerOptions {
  signal?: AbortSignal | undefined;
  /** Exactly so many voices; null detects how many. */
  numSpeakers?: number | null | undefined;
}

interface QwenEngine {
  program: string;
  helperModel: string;
  cacheDir: string;
  /** Of the built-in engine, whose times are tighter than Qwen's own. */
  retimer: string | null | undefined;
}

export async function builtInWords(
  program: string,
  wav: string,
  { signal }: RunOptions,
): Promise<TimedWord[]> {
  const answer = lastRecord(await runHelper(program, ['transcribe', '--input', wav], { wav, signal }));
  // Entries that are not timed words are dropped one by one and do not fail the run.
  return listOf(answer.words).filter(isTimedWord);
}

export async function builtInSpeakers(
  { diarizer }: BuiltInHelper,
  wav: string,
  { signal, numSpeakers }: SpeakerOptions,
): Promise<DiarizationSegment[]> {
  if (!diarizer) throw new Error("The speaker models aren't downloaded");
  const { program, argsFor, parse } = diarizer;
  // A count of 0 becomes null, so it too means that the number of voices is detected.
  return parse(await runHelper(program, argsFor(wav, numSpeakers || null), { wav, signal }));
}

export async function qwenWords(
  { program, helperModel, cacheDir, retimer }: QwenEngine,
  wav: string,
  { signal, ...options }: RunOptions,
): Promise<TimedWord[]> {
  const language = baseLanguage(options.language);
  // Chunk starts are in samples and the helper takes seconds: at 16,000 a second, 320,800 becomes
  // '20.050'.
  const cuts = [...planChunks(wavOnDisk(wav))].map(([start]) => (start / SAMPLE_RATE).toFixed(3));
  // An empty value drops its option below. The first chunk's start is no cut, so a recording of
  // one chunk yields an empty string and no '--cuts'.
  const optional = {
    '--language': language,
    '--cuts': cuts.slice(1).join(),
    '--context': options.context?.trim(),
  };
  const args = [
    ...['transcribe', '--input', wav, '--model', helperModel, '--cache-dir', cacheDir],
    ...Object.entries(optional).flatMap(([name, value]) => (value ? [name, value] : [])),
  ];
  // No words means nothing to retime, which spares a second run over the whole recording.
  const words = listOf(lastRecord(await runHelper(program, args, { wav, signal })).words).filter(isTimedWord);
  // The built-in engine knows English only.
  const canRetime = retimer && words.length > 0 && (language ?? 'en') === 'en';
  return finishWords(canRetime ? retimeWords(words, await builtInWords(retimer, wav, { signal })) : words);
}
