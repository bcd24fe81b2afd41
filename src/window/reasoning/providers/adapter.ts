import type { Bridge } from '../../../shared/bridge/index.ts';
import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import type { CloudAccount } from '../../../shared/reasoning/orvaneCloud.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { SettingsFields } from '../../settings/index.ts';

/** All that requests to language models need of their window. */
export interface ProviderContext {
  /** Takes the placeholder of a saved key wherever a key belongs. */
  fetch: typeof fetch;
  /** Requests to this address get their credential from the service. */
  registerProxiedOrigin(origin: string): void;
  bridge: Pick<
    Bridge,
    | 'getSecretKeyStatus'
    | 'checkLocalReasoningAvailable'
    | 'processAnthropicReasoning'
    | 'processLocalReasoningStream'
    | 'onLocalReasoningStreamChunk'
    | 'abortLocalReasoningStream'
    | 'readAheadLocalReasoning'
    | 'llamaServerStart'
  >;
  getSettings(): SettingsFields;
  getAccountState(): Promise<CloudAccount>;
  /** Settles when the service holds every key typed so far. */
  flushKeys(): Promise<void>;
  /** Finds out in the background whether the provider has withdrawn a model. */
  refreshTinfoilModels(): void;
  storage: Pick<Storage, 'getItem' | 'setItem'>;
  translate: Translate;
  log(stage: string, details?: unknown): void;
  /** Before the first retry, where it is not the usual second. */
  retryDelayMs?: number;
}

export interface InferenceRequest {
  provider: string;
  /** Empty only for the user's own server. */
  model: string;
  agentName: string | null;
  /** As the caller gave it. */
  text: string;
  /** The caller's, else that of a dictation's clean-up. */
  systemPrompt: string;
  /** The text as the model gets it. */
  userText: string;
  config: ReasoningConfig;
  signal?: AbortSignal;
  context: ProviderContext;
}

export type OnChunk = (piece: string) => void;

/** One way to a language model. Both operations answer the whole reply. */
export interface ProviderAdapter {
  call(request: InferenceRequest): Promise<string>;
  stream(request: InferenceRequest, onChunk: OnChunk): Promise<string>;
}
