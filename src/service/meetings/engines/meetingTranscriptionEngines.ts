import { existsSync } from 'node:fs';
import { parakeetModels, whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { FLUID_ENGINE_ID, parseEngineId } from '../../../shared/meetings/engineIds.ts';
import { baseLanguage, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { WHISPER_DTW_PRESETS } from '../../../shared/meetings/words/whisperRun.ts';
import { getModelType } from '../../../shared/speech/parakeetModelInfo.ts';
import {
  builtInHelperOf,
  type RunOptions,
  type Transcription,
  type TranscriptionEngineDeps,
  type WordOptions,
} from './engineDeps.ts';
import { sherpaServerFor } from './engineLists.ts';
import { builtInWords, qwenWords } from './helperEngines.ts';
import { isQwenModelDownloaded, QWEN_MODELS } from './qwenModels.ts';
import { sherpaWords } from './sherpaWords.ts';
import { whisperWords } from './whisperWords.ts';

type Run = (wav: string, options: RunOptions) => Promise<TimedWord[]>;

/** Takes a WAV file of 16 kHz and one channel. Nothing that a run starts outlives it. */
export const createTranscriptionEngines = (deps: TranscriptionEngineDeps) => ({
  /** The words are on the engine's own clock. */
  async transcribeWords(
    engineId: string,
    wav: string,
    { piecesOf, ...options }: WordOptions = {},
  ): Promise<Transcription> {
    const run = chooseRun(engineId, deps);
    const language = baseLanguage(options.language);
    const builtIn = engineId === FLUID_ENGINE_ID ? deps.helper : null;
    const model = builtIn?.modelFor(language) ?? engineId;
    const pieces = piecesOf?.(`${model} ${language ?? ''}`);
    return { words: await run(wav, { ...options, pieces }), model };
  },
});

function chooseRun(engineId: string, deps: TranscriptionEngineDeps): Run {
  if (engineId === FLUID_ENGINE_ID)
    return (wav, options) => builtInWords(builtInHelperOf(deps), wav, options);
  const { provider, model = '' } = parseEngineId(engineId) ?? {};
  if (provider === 'qwen' && QWEN_MODELS.has(model)) return qwenRun(model, deps);
  // Only the registry's models, as the name becomes a path.
  if (provider === 'qwen' || !Object.hasOwn(provider === 'whisper' ? whisperModels : parakeetModels, model)) {
    throw new Error(`Unknown transcription engine: ${engineId}`);
  }
  const [preset, program] = [WHISPER_DTW_PRESETS.get(model), deps.binaries.whisperServer];
  if (provider === 'whisper' && preset && program) {
    const modelFile = deps.whisper.getModelPath(model);
    if (!existsSync(modelFile)) throw new Error(`Whisper ${model} isn't downloaded`);
    return (wav, options) => whisperWords({ program, modelFile, preset }, wav, options, deps);
  }
  if (provider === 'nvidia' && getModelType(model) === 'transducer') return sherpaRun(model, deps);
  throw new Error(`${engineId} can't produce word timings`);
}

function qwenRun(
  model: string,
  { qwenHelperPath: program, qwenCacheDir: cacheDir, helper }: TranscriptionEngineDeps,
): Run {
  const { label, helperModel = '' } = QWEN_MODELS.get(model) ?? {};
  if (!program) throw new Error("Qwen3-ASR helper isn't installed");
  if (!cacheDir || !isQwenModelDownloaded(model, cacheDir)) throw new Error(`${label} isn't downloaded`);
  return (wav, options) => qwenWords({ program, helperModel, cacheDir, retimer: helper }, wav, options);
}

function sherpaRun(model: string, deps: TranscriptionEngineDeps): Run {
  const [program, folder] = [sherpaServerFor(model, deps), deps.parakeet.getModelPath(model)];
  if (!program) throw new Error("sherpa-onnx server isn't installed");
  if (!existsSync(folder)) throw new Error(`${model} isn't downloaded`);
  return (wav, options) => sherpaWords({ program, model, folder }, wav, options, deps);
}
