import type { InferenceScope } from '../config/inferenceScopes.ts';
import type { ModelDefinition } from '../config/modelRegistry/modelEntries.ts';
import type { IpcResult } from '../ipcResult.ts';
import type { ScreenContextImage } from './systemAccess.ts';

/** The options of one piece of language-model work. */
export interface ReasoningConfig {
  /** Whose deadline and settings hold. */
  inferenceScope?: InferenceScope;
  provider?: string;
  baseUrl?: string;
  /** A server on the user's network; it wins over `provider`. */
  lanUrl?: string;
  /** Usually the placeholder of a saved key. */
  customApiKey?: string;
  /** Without one the text is cleaned up as a dictation. */
  systemPrompt?: string;
  maxTokens?: number;
  temperature?: number;
  /**
   * `true` asks the model not to think aloud and removes what it thought, `undefined` only removes it, `false` keeps
   * the reply untouched.
   */
  disableThinking?: boolean;
  /** A reply that the output limit cut off is a failure. */
  requireCompleteOutput?: boolean;
  /** The same for an answer that may well be short, but not end in the middle without a word. */
  tellCutOutput?: boolean;
  /** Its server was out of reach just now, and one attempt shows whether it still is. */
  triesOnce?: boolean;
  screenContext?: ScreenContextImage;
  webSearch?: boolean;
  /** Tags a request to the maker's cloud. */
  orvane?: { note?: string; purpose: string };
  /** Tokens that the local server must at least hold. */
  contextSize?: number;
}

/** What the next request to a local model begins with. */
export interface LocalReadAhead {
  systemPrompt: string;
  /** Of the user's message, up to the text that is still being spoken. */
  textBegin: string;
  disableThinking?: boolean;
}

export interface LocalReasoningResult extends IpcResult {
  text?: string;
  details?: Record<string, unknown>;
  aborted?: boolean;
}

export interface AnthropicReasoningResult extends IpcResult {
  text?: string;
  status?: number;
  errorType?: string | null;
}

/** What the language-model server runs on; null before it starts. */
export type GpuBackend = 'vulkan' | 'cpu' | 'metal' | null;

export interface LlamaServerStatus {
  available: boolean;
  /** Its program is still being built, which takes a few minutes after the first start. */
  preparing?: boolean;
  running: boolean;
  port?: number | null;
  modelPath?: string | null;
  modelName?: string | null;
  backend?: GpuBackend;
  gpuAccelerated?: boolean;
  /** The status could not be read; only the first two fields are there. */
  error?: string;
}

export interface LlamaVulkanStatus {
  supported: boolean;
  downloaded: boolean;
  downloading?: boolean;
  error?: string;
}

export interface LlamaVulkanDownloadProgress {
  downloaded: number;
  total: number;
  percentage: number;
}

/** A model of the registry and where its file stands. */
export interface LocalLLMModelStatus extends ModelDefinition {
  providerId?: string;
  providerName?: string;
  isDownloaded: boolean;
  isDownloading: boolean;
  downloadProgress: number;
  downloadedSize: number;
  totalSize: number;
  path: string | null;
}

export type LocalLLMDownloadProgressEvent = { modelId: string; sequence?: number } & (
  | { type?: 'progress'; progress: number; downloadedSize: number; totalSize: number }
  | { type: 'complete'; progress: 100; downloadedSize?: number; totalSize?: number }
  | { type: 'error'; error: string; code?: string; details?: unknown }
);

export interface ModelFailure extends IpcResult {
  details?: Record<string, unknown>;
}

export interface TinfoilCatalogModel {
  id: string;
  name: string;
  description: string;
  supportsThinking: boolean;
}
