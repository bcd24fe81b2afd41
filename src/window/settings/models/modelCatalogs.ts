import type { TFunction } from 'i18next';
import { localProviders } from '../../../shared/config/modelRegistry/localProviders.ts';
import { isOfferedForDownload } from '../../../shared/config/modelRegistry/publishedFiles.ts';
import { parakeetModels, whisperModels } from '../../../shared/config/modelRegistry/speechModels.ts';
import { getASRModelOrganization } from '../../speech/localASROrganization.ts';
import type { ModelType } from './modelKinds.ts';
import { formatModelSize } from './modelSizes.ts';

/** A local model as the settings and the first run offer it. */
export interface LocalModelOption {
  id: string;
  maker: string;
  logo: string;
  backend: ModelType;
  name: string;
  /** In the language of the moment: a catalog outlives a change of it. */
  readonly size: string;
  /** The end of a key under `onboarding.rehaul.local.models`. */
  descriptionKey?: string;
  /** False for a model that nobody publishes: only a copy on the disk can be used. */
  isOffered: boolean;
}

export interface ModelMaker {
  id: string;
  name: string;
  logo?: string;
}

const SPEECH_MODEL_DESCRIPTION_KEYS: Readonly<Record<string, string>> = {
  'selvara-v0.1.0': 'selvara',
  'parakeet-tdt-0.6b-v3': 'parakeetTdt',
  'parakeet-unified-en-0.6b': 'parakeetUnifiedEn',
  'nemotron-3.5-asr-streaming-0.6b': 'nemotron35',
  'nemotron-speech-streaming-en-0.6b': 'nemotronEn',
  'cohere-transcribe-03-2026': 'cohere',
};

const LOCAL_LLM_DESCRIPTION_KEYS: Readonly<Record<string, string>> = {
  'lfm2.5-1.2b-instruct-q4_k_m': 'lfm',
  'qwen3.5-4b-q4_k_m': 'qwen',
  'gemma-4-e4b-it-qat-q4_0': 'gemma',
};

const LOCAL_LLM_MAKER_NAMES: Readonly<Record<string, string>> = {
  liquidai: 'Liquid AI',
  qwen: 'Qwen',
  gemma: 'Google',
  llama: 'Meta',
  mistral: 'Mistral',
  'openai-oss': 'OpenAI',
};

const LOCAL_SPEECH_MODEL_ORDER = Object.keys(SPEECH_MODEL_DESCRIPTION_KEYS);
const WHISPER_MODEL_ORDER = ['base', 'tiny', 'small', 'medium', 'large', 'turbo'];

/** The recommended language models. */
export const LOCAL_LLM_ORDER = Object.keys(LOCAL_LLM_DESCRIPTION_KEYS);
export const RECOMMENDED_SPEECH_MODELS = [
  'parakeet-tdt-0.6b-v3',
  'parakeet-unified-en-0.6b',
  'nemotron-3.5-asr-streaming-0.6b',
];
/** Where the engine of the others cannot run. */
export const RECOMMENDED_WHISPER_MODELS = ['base', 'small', 'turbo'];

export const SPEECH_MODEL_MAKERS: readonly ModelMaker[] = [
  { id: 'zavrel', name: 'Zavrel', logo: 'zavrel' },
  { id: 'nvidia', name: 'NVIDIA', logo: 'nvidia' },
  { id: 'cohere', name: 'Cohere', logo: 'cohere' },
  { id: 'whisper', name: 'Whisper', logo: 'openai' },
];

/** What an order does not name comes after all that it does. */
export const orderRank = (order: readonly string[], id: string): number =>
  order.includes(id) ? order.indexOf(id) : order.length;

const inOrder = (order: readonly string[], models: LocalModelOption[]) =>
  models.sort((one, other) => orderRank(order, one.id) - orderRank(order, other.id));

/** NVIDIA's names carry words that tell a user nothing. */
export const speechModelDisplayName = (name: string, maker: string | null): string =>
  maker === 'nvidia' ? name.replace(' ASR ', ' ').replace(/ \d+(\.\d+)?B$/, '') : name;

export function buildLocalSpeechCatalog(): LocalModelOption[] {
  const sherpa = Object.entries(parakeetModels).map(([id, entry]): LocalModelOption => {
    const { name, size } = entry;
    const maker = getASRModelOrganization(id);
    return {
      id,
      maker,
      logo: maker,
      backend: 'parakeet',
      name: speechModelDisplayName(name, maker),
      get size() {
        return formatModelSize(size);
      },
      descriptionKey: SPEECH_MODEL_DESCRIPTION_KEYS[id],
      isOffered: isOfferedForDownload(entry),
    };
  });
  const whisper = Object.entries(whisperModels).map(
    ([id, { name, size }]): LocalModelOption => ({
      id,
      maker: 'whisper',
      logo: 'openai',
      backend: 'whisper',
      name: `Whisper ${name}`,
      get size() {
        return formatModelSize(size);
      },
      descriptionKey: `whisper${id.charAt(0).toUpperCase()}${id.slice(1)}`,
      isOffered: true,
    }),
  );
  return [...inOrder(LOCAL_SPEECH_MODEL_ORDER, sherpa), ...inOrder(WHISPER_MODEL_ORDER, whisper)];
}

export const buildLocalLlmCatalog = (): LocalModelOption[] =>
  localProviders.flatMap(({ id: maker, models }) =>
    models.map(({ id, name, size }) => ({
      id,
      maker,
      logo: maker,
      backend: 'llm' as const,
      name,
      get size() {
        return formatModelSize(size);
      },
      descriptionKey: LOCAL_LLM_DESCRIPTION_KEYS[id],
      isOffered: true,
    })),
  );

/** What a download is of. */
export const findLocalModel = (backend: ModelType, id: string): LocalModelOption | undefined =>
  (backend === 'llm' ? buildLocalLlmCatalog() : buildLocalSpeechCatalog()).find(
    (model) => model.id === id && model.backend === backend,
  );

export const localLlmMakerName = (provider: string): string =>
  LOCAL_LLM_MAKER_NAMES[provider] ?? localProviders.find(({ id }) => id === provider)?.name ?? provider;

export const listLocalLlmMakers = (): ModelMaker[] =>
  localProviders.map(({ id }) => ({ id, name: localLlmMakerName(id), logo: id }));

/** The models of an order, behind the pinned ones that it does not name. */
export function shortlistModels(
  catalog: readonly LocalModelOption[],
  order: readonly string[],
  pinned: readonly string[],
): LocalModelOption[] {
  const ids = new Set([...pinned.filter((id) => !order.includes(id)), ...order]);
  return [...ids].flatMap((id) => catalog.find((model) => model.id === id) ?? []);
}

/** Empty for a model without a line of its own. */
export const localModelDescription = ({ descriptionKey }: LocalModelOption, t: TFunction): string =>
  descriptionKey ? t(`onboarding.rehaul.local.models.${descriptionKey}`) : '';
