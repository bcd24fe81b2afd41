import type { KeyedProviderId } from '../secretSlots.ts';
import type { PublishedFile } from './publishedFiles.ts';

/** What every model shows in a picker. Its translated description, where there is one, replaces `description`. */
export interface ModelEntry {
  readonly name: string;
  readonly description: string;
  readonly descriptionKey: string;
}

export interface DownloadedModelEntry extends ModelEntry, PublishedFile {
  /** As displayed. */
  readonly size: string;
  /** In megabytes of 1,000,000 bytes. */
  readonly sizeMb: number;
}

export interface ParakeetModelInfo extends DownloadedModelEntry {
  /** Of the archive. */
  readonly expectedSizeBytes?: number;
  /** `multilingual`, or the one language it transcribes. */
  readonly language: string;
  readonly supportedLanguages: readonly string[];
  /** `online` models stream partial results; `offline`, the default, take whole utterances. */
  readonly runtime?: 'offline' | 'online';
  readonly modelType?: 'transducer' | 'cohere-transcribe';
  /** Stated where it is verified, so that the server need not load the encoder to detect it. */
  readonly sherpaModelType?: 'nemo_transducer';
  /** The maker, where it is neither NVIDIA nor Cohere. */
  readonly organization?: { readonly id: string; readonly name: string };
  readonly license?: string;
  readonly modelCardUrl?: string;
  readonly recommended?: boolean;
  /** The folder that the archive unpacks to. */
  readonly extractDir: string;
}

export interface WhisperModelInfo extends DownloadedModelEntry {
  /** Roughly: a whole number of megabytes. */
  readonly expectedSizeBytes: number;
  readonly fileName: string;
  readonly recommended?: boolean;
}

export type DiarizationModelEntry = DownloadedModelEntry &
  ({ readonly extractDir: string } | { readonly fileName: string });

export interface TranscriptionModelDefinition extends ModelEntry {
  readonly id: string;
  /** It can transcribe while the user speaks. */
  readonly streaming?: boolean;
}

/** All that the program has to know of a provider of speech, so that no list elsewhere can forget one. */
export interface TranscriptionProviderData {
  readonly id: KeyedProviderId;
  readonly name: string;
  /** With the version path. */
  readonly baseUrl: string;
  /** How finished recordings reach it, if it takes any: as a form of OpenAI's kind, or in its own way. */
  readonly recordings: 'form' | 'own way' | null;
  /** What it hears while it is spoken. Meetings go to all others in pieces. */
  readonly live: 'dictations' | 'dictations and meetings' | null;
  /** What tells the speakers of a file apart: the provider, or a local model by the times that it gives. */
  readonly speakers: 'provider' | 'local model' | null;
  /** How its models' names begin, so that one which is no longer listed keeps working. */
  readonly family: RegExp;
  /** Stated where it is not the first. */
  readonly defaultModel?: string;
  /** In bytes, where it is not that of most. */
  readonly uploadLimit?: number;
  /** Serves every request that does not stream, whatever model is chosen. It need not be listed. */
  readonly batchModel?: string;
  readonly models: readonly TranscriptionModelDefinition[];
}

export interface CloudModelDefinition extends ModelEntry {
  readonly id: string;
  /** What the provider calls the limit on a reply's length. */
  readonly tokenParam?: 'max_tokens' | 'max_completion_tokens';
  readonly supportsTemperature?: boolean;
  readonly supportsVision?: boolean;
  /** It has a reasoning mode that a request can switch off. */
  readonly supportsThinking?: boolean;
  readonly disableThinking?: boolean;
  readonly maxOutputTokens?: number;
}

export interface CloudProviderData {
  readonly id: KeyedProviderId;
  readonly name: string;
  /** With the version path. */
  readonly baseUrl: string;
  /** A request to it can carry a picture. */
  readonly takesImages?: boolean;
  /** Stated where it is not the first. */
  readonly defaultModel?: string;
  /** Empty where the provider is asked for them. A window replaces the confidential provider's list by its live catalogue. */
  models: readonly CloudModelDefinition[];
}

export interface ModelDefinition extends ModelEntry {
  readonly id: string;
  readonly size: string;
  readonly sizeBytes: number;
  /** In the repository and in the models folder. */
  readonly fileName: string;
  readonly quantization: string;
  /** In tokens. */
  readonly contextLength: number;
  /** Account and repository on the model hub. */
  readonly hfRepo: string;
  readonly recommended?: boolean;
  readonly supportsThinking?: boolean;
  /** A small companion that speeds up decoding by guessing ahead. */
  readonly draftHfRepo?: string;
  readonly draftFileName?: string;
  readonly draftSizeBytes?: number;
}

export interface LocalProviderData {
  readonly id: string;
  readonly name: string;
  readonly baseUrl: string;
  readonly models: readonly ModelDefinition[];
}

type DescriptionGroup =
  'whisper' | 'parakeet' | 'cohere' | 'diarization' | 'transcription' | 'cloud' | 'local';

/** The translation key of a model's description. Ids are unique only within their provider. */
export const descriptionKeyOf = (group: DescriptionGroup, model: string, provider?: string): string =>
  `models.descriptions.${group}.${(provider ? `${provider}_${model}` : model).replace(/[^a-z0-9]/g, '_')}`;
