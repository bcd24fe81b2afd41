/*
 * Turns an engine id and a WAV file into timed words, and answers them with the id of the model
 * that heard them. The built-in engine may first swap its id for a model that suits the language.
 * From the resulting id chooseRun picks a helper program or a local speech server and hands back a
 * function, which is then called with the file. The Qwen, Whisper and sherpa-onnx choices check
 * program and model before they return, so a missing one throws before the file is heard.
 */
import { existsSync } from 'node:fs';
import { parakeetModels, whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { FLUID_ENGINE_ID, parseEngineId } from '../../../shared/meetings/engineIds.ts';
import { baseLanguage, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { getModelType } from '../../../shared/speech/parakeetModelInfo.ts';
import {
  builtInHelperOf,
  type RunOptions,
  type Transcription,
  type TranscriptionEngineDeps,
  type WordOptions,
} from './engineDeps.ts';
import { sherpaServerFor } from './engineLists.ts';
import { hearOnServer } from './hearOnServer.ts';
import { builtInWords, qwenWords } from './helperEngines.ts';
import { isQwenModelDownloaded, QWEN_MODELS } from './qwenModels.ts';
import { sherpaEar } from './sherpaEar.ts';
import { whisperEar } from './whisperEar.ts';

type Run = (wav: string, options: RunOptions) => Promise<TimedWord[]>;

/** Takes a WAV file of 16 kHz and one channel. Nothing that a run starts outlives it. */
export const createTranscriptionEngines = (deps: TranscriptionEngineDeps) => ({
  /** The words are on the engine's own clock. */
  async transcribeWords(
    engineId: string,
    wav: string,
    { piecesOf, ...options }: WordOptions = {},
  ): Promise<Transcription> {
    // Null for other engines: their id is itself the model, and they have no usual language to
    // fall back on.
    const builtIn = engineId === FLUID_ENGINE_ID ? builtInHelperOf(deps) : null;
    const language = baseLanguage(options.language) ?? builtIn?.usualLanguage ?? null;
    const model = builtIn?.modelFor(language) ?? engineId;
    // Chosen before piecesOf is called, so an engine that can't run throws before pieces are asked
    // for.
    const run = chooseRun(model, deps);
    // The key names the model that really runs, not the engine asked for, since the built-in
    // engine can lead to several. Without a language it ends in a space.
    const pieces = piecesOf?.(`${model} ${language ?? ''}`);
    // Language and pieces come after the spread so that the resolved values win over the caller's.
    return { words: await run(wav, { ...options, language, pieces }), model };
  },
});

function chooseRun(engineId: string, deps: TranscriptionEngineDeps): Run {
  const program = deps.helper?.path;
  if (engineId === FLUID_ENGINE_ID && program) return (wav, options) => builtInWords(program, wav, options);
  // An id that doesn't parse leaves the provider undefined, and is then looked up among the
  // Parakeet models like one of an unfamiliar provider.
  const { provider, model = '' } = parseEngineId(engineId) ?? {};
  // Qwen models have a table of their own. A Qwen name that isn't in it goes straight to the error
  // below.
  if (provider === 'qwen' && QWEN_MODELS.has(model)) return qwenRun(model, deps);
  // Only the registry's models, as the name becomes a path.
  if (provider === 'qwen' || !Object.hasOwn(provider === 'whisper' ? whisperModels : parakeetModels, model)) {
    throw new Error(`Unknown transcription engine: ${engineId}`);
  }
  if (provider === 'whisper') return whisperRun(model, deps);
  if (provider === 'nvidia' && getModelType(model) === 'transducer') return sherpaRun(model, deps);
  // Reached by a registered model that is neither Whisper's nor an nvidia transducer.
  throw new Error(`${engineId} can't produce word timings`);
}

function qwenRun(
  model: string,
  { qwenHelperPath: program, qwenCacheDir: cacheDir, helper }: TranscriptionEngineDeps,
): Run {
  const { label, helperModel = '' } = QWEN_MODELS.get(model) ?? {};
  if (!program) throw new Error("Qwen3-ASR helper isn't installed");
  // This also fails when only the aligner is absent, as a model counts as downloaded just with it.
  if (!cacheDir || !isQwenModelDownloaded(model, cacheDir)) throw new Error(`${label} isn't downloaded`);
  return (wav, options) => qwenWords({ program, helperModel, cacheDir, retimer: helper?.path }, wav, options);
}

function whisperRun(model: string, deps: TranscriptionEngineDeps): Run {
  const [program, modelPath] = [deps.binaries.whisperServer, deps.whisper.getModelPath(model)];
  if (!program) throw new Error("whisper-server isn't installed");
  if (!existsSync(modelPath)) throw new Error(`Whisper ${model} isn't downloaded`);
  const engine = { program, modelPath, dictation: deps.dictation?.whisper };
  // The ear is built for each call because the language is part of it. A sherpa-onnx ear takes
  // none, so one serves all calls of its run.
  return (wav, { language = null, ...options }) =>
    hearOnServer(whisperEar({ ...engine, language: baseLanguage(language) }), wav, options, deps);
}

function sherpaRun(model: string, deps: TranscriptionEngineDeps): Run {
  const [program, folder] = [sherpaServerFor(model, deps), deps.parakeet.getModelPath(model)];
  if (!program) throw new Error("sherpa-onnx server isn't installed");
  if (!existsSync(folder)) throw new Error(`${model} isn't downloaded`);
  const ear = sherpaEar({ program, model, folder, dictation: deps.dictation?.sherpa });
  return (wav, options) => hearOnServer(ear, wav, options, deps);
}
