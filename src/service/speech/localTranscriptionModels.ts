/*
 * Flattens the two registries of speech models into one list. Each row combines what the matching
 * store says about the disk with what the environment's settings say about the user's choice.
 */
import type { Environment } from '../../shared/brand.ts';
import { parakeetModels, whisperModels } from '../../shared/config/modelRegistry/speechModels.ts';
import { getModelType } from '../../shared/speech/parakeetModelInfo.ts';

interface ModelStore {
  isModelDownloaded(id: string): boolean;
}

export interface LocalTranscriptionModel {
  /** The engine that runs it, as settings name it. */
  provider: 'whisper' | 'nvidia' | 'cohere';
  model: string;
  downloaded: boolean;
  /** The user dictates with it. */
  default: boolean;
}

/** Every local speech model, those of whisper first. */
export function listLocalTranscriptionModels(
  { whisper, parakeet }: { whisper: ModelStore; parakeet: ModelStore },
  environment: Environment = process.env,
): LocalTranscriptionModel[] {
  const { LOCAL_TRANSCRIPTION_PROVIDER: chosen, LOCAL_WHISPER_MODEL, PARAKEET_MODEL } = environment;
  // An unset provider also reads PARAKEET_MODEL, but then no row is the default, since none has an
  // undefined provider.
  const chosenModel = chosen === 'whisper' ? LOCAL_WHISPER_MODEL : PARAKEET_MODEL;
  const row = (provider: LocalTranscriptionModel['provider'], model: string, store: ModelStore) => ({
    provider,
    model,
    downloaded: store.isModelDownloaded(model),
    default: provider === chosen && model === chosenModel,
  });
  // Cohere rows come from the parakeet registry and ask the parakeet store; only their provider
  // differs. Within each half the order of the registry's keys stands.
  return [
    ...Object.keys(whisperModels).map((model) => row('whisper', model, whisper)),
    ...Object.keys(parakeetModels).map((model) =>
      row(getModelType(model) === 'cohere-transcribe' ? 'cohere' : 'nvidia', model, parakeet),
    ),
  ];
}
