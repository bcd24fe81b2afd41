import type { ParakeetModelInfo } from '../config/modelRegistry/modelEntries.ts';
import { parakeetModels } from '../config/modelRegistry/speechModels.ts';

type Runtime = 'offline' | 'online';
type ModelType = 'transducer' | 'cohere-transcribe';

/** What a model's folder must hold. */
const REQUIRED_FILES: Record<ModelType, readonly string[]> = {
  transducer: ['encoder.int8.onnx', 'decoder.int8.onnx', 'joiner.int8.onnx', 'tokens.txt'],
  'cohere-transcribe': ['encoder.int8.onnx', 'encoder.int8.onnx.data', 'decoder.int8.onnx', 'tokens.txt'],
};

// An id outside the registry runs as an offline transducer.
const entryOf = (id: string): ParakeetModelInfo | undefined =>
  Object.hasOwn(parakeetModels, id) ? parakeetModels[id] : undefined;

export const getModelRuntime = (id: string): Runtime => entryOf(id)?.runtime ?? 'offline';
/** It recognises while the sound streams in. */
export const isOnlineParakeetModel = (id: string): boolean => getModelRuntime(id) === 'online';
export const getModelType = (id: string): ModelType => entryOf(id)?.modelType ?? 'transducer';
export const getRequiredModelFiles = (id: string): readonly string[] => REQUIRED_FILES[getModelType(id)];

/** Null where the server has to find the decoder out: an unverified model must never inherit a wrong one. */
export const getSherpaModelType = (id: string): 'nemo_transducer' | null =>
  getModelRuntime(id) === 'offline' && getModelType(id) === 'transducer'
    ? (entryOf(id)?.sherpaModelType ?? null)
    : null;

/** True for the local providers whose models run on the Sherpa servers. */
export const isSherpaLocalProvider = (provider: unknown): provider is 'nvidia' | 'cohere' =>
  provider === 'nvidia' || provider === 'cohere';

/** What transcribes where no model was chosen. */
export const DEFAULT_SHERPA_MODEL = 'parakeet-tdt-0.6b-v3';

/** The one language a model without language detection is started for; null for all others. */
export function resolveModelLanguage(id: string, language?: string | null): string | null {
  if (getModelType(id) !== 'cohere-transcribe') return null;
  const base = (language ?? '').trim().replaceAll('_', '-').split('-')[0]?.toLowerCase() ?? '';
  return entryOf(id)?.supportedLanguages.includes(base) ? base : 'en';
}
