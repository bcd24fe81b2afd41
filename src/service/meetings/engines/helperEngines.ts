import { writeFile } from 'node:fs/promises';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { retimeWords } from '../../../shared/meetings/words/retimeWords.ts';
import {
  baseLanguage,
  finishWords,
  isSpeakerTurn,
  isTimedWord,
  SAMPLE_RATE,
  type TimedWord,
} from '../../../shared/meetings/words/timedWords.ts';
import { planChunks } from '../../../shared/speech/planChunks.ts';
import type { BuiltInHelper, RunOptions } from './engineDeps.ts';
import { runHelper } from './runHelper.ts';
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
  /** Its times are tighter than Qwen's own. */
  retimer: BuiltInHelper | null;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export async function builtInWords(
  helper: BuiltInHelper,
  wav: string,
  { signal, language, onHeard, pieces }: RunOptions,
): Promise<TimedWord[]> {
  const args = ['transcribe', '--input', wav, ...helper.wordOptions(baseLanguage(language))];
  if (helper.takesUpPieces && pieces && pieces.known.length > 0) {
    const known = `${wav}.known.json`;
    await writeFile(known, JSON.stringify(pieces.known), { mode: 0o600 });
    args.push('--known', known);
  }
  const answer = await runHelper(helper.path, args, { wav, signal, onHeard, pieces });
  return listOf(answer.words).filter(isTimedWord);
}

export async function builtInSpeakers(
  helper: BuiltInHelper,
  wav: string,
  { signal, numSpeakers }: SpeakerOptions,
): Promise<DiarizationSegment[]> {
  const count = numSpeakers && numSpeakers > 0 ? ['--num-speakers', String(numSpeakers)] : [];
  if (!helper.speakerOptions) throw new Error("The speaker models aren't downloaded");
  const args = ['--input', wav, ...count, ...helper.speakerOptions()];
  return listOf((await runHelper(helper.path, args, { wav, signal })).segments).filter(isSpeakerTurn);
}

export async function qwenWords(
  { program, helperModel, cacheDir, retimer }: QwenEngine,
  wav: string,
  { signal, ...options }: RunOptions,
): Promise<TimedWord[]> {
  const language = baseLanguage(options.language);
  const cuts = [...planChunks(wavOnDisk(wav))].map(([start]) => (start / SAMPLE_RATE).toFixed(3));
  const optional = {
    '--language': language,
    '--cuts': cuts.slice(1).join(),
    '--context': options.context?.trim(),
  };
  const args = [
    ...['transcribe', '--input', wav, '--model', helperModel, '--cache-dir', cacheDir],
    ...Object.entries(optional).flatMap(([name, value]) => (value ? [name, value] : [])),
  ];
  const words = listOf((await runHelper(program, args, { wav, signal })).words).filter(isTimedWord);
  // The built-in engine knows English only.
  const canRetime = retimer && words.length > 0 && (language ?? 'en') === 'en';
  return finishWords(canRetime ? retimeWords(words, await builtInWords(retimer, wav, { signal })) : words);
}
