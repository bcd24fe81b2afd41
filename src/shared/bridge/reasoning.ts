import type { IpcFailureMetadata, IpcResult } from '../ipcResult.ts';
import type { LocalModelDownloadStatus, VulkanGpuResult } from './localSpeechRecords.ts';
import { eventFirst, push, request } from './member.ts';
import type {
  AnthropicReasoningResult,
  LlamaServerStatus,
  LlamaVulkanDownloadProgress,
  LlamaVulkanStatus,
  LocalLLMDownloadProgressEvent,
  LocalLLMModelStatus,
  LocalReadAhead,
  LocalReasoningResult,
  ModelFailure,
  ReasoningConfig,
  TinfoilCatalogModel,
} from './reasoningRecords.ts';

/** The language models that run on this machine. */
export const localModelMembers = {
  modelGetAll: request<() => LocalLLMModelStatus[]>(),
  /** Of every kind, so that a window opened later shows them too. */
  modelGetActiveDownloads: request<() => LocalModelDownloadStatus[]>(),
  modelCheck: request<(modelId: string) => boolean>(),
  modelDownload: request<(modelId: string) => ModelFailure & { path?: string }>(),
  modelDelete: request<(modelId: string) => ModelFailure>(),
  modelDeleteAll: request<() => ModelFailure>(),
  modelCheckRuntime:
    request<() => IpcFailureMetadata & { available: boolean; details?: Record<string, unknown> }>(),
  modelCancelDownload: request<(modelId: string) => IpcResult>(),
  onModelDownloadProgress: eventFirst<LocalLLMDownloadProgressEvent>(),
};

type Reason<Result> = (
  text: string,
  modelId: string,
  agentName: string | null,
  config: ReasoningConfig,
) => Result;

/** Language-model work that a window cannot do by itself. */
export const reasoningMembers = {
  processLocalReasoning: request<Reason<LocalReasoningResult>>(),
  /** Each new piece of the text reaches only the window that asked; the answer carries the whole. */
  processLocalReasoningStream:
    request<
      (
        requestId: string,
        text: string,
        modelId: string,
        agentName: string | null,
        config: ReasoningConfig,
      ) => LocalReasoningResult
    >(),
  /** Has the model loaded and its instructions read while the user still speaks. */
  readAheadLocalReasoning: request<(modelId: string, begin: LocalReadAhead) => void>(),
  abortLocalReasoningStream: request<(requestId: string) => void>(),
  onLocalReasoningStreamChunk: push<{ requestId: string; text: string }>({
    channel: 'local-reasoning-stream:chunk',
  }),
  checkLocalReasoningAvailable: request<() => boolean>(),
  processAnthropicReasoning: request<Reason<AnthropicReasoningResult>>(),
  getTinfoilChatModels: request<() => TinfoilCatalogModel[]>(),
};

/** The language-model server and its pack for graphics cards. */
export const llamaServerMembers = {
  llamaCppCheck: request<() => { isInstalled: boolean; version?: string | null }>(),
  llamaCppInstall: request<() => IpcResult & { message?: string }>(),
  llamaCppUninstall: request<() => IpcResult & { message?: string }>(),
  llamaServerStart: request<(modelId: string) => ModelFailure & { port?: number }>(),
  llamaServerStop: request<() => IpcResult>(),
  llamaServerStatus: request<() => LlamaServerStatus>(),
  llamaGpuReset: request<() => IpcResult>(),
  detectVulkanGpu: request<() => VulkanGpuResult>(),
  getLlamaVulkanStatus: request<() => LlamaVulkanStatus>(),
  downloadLlamaVulkanBinary: request<() => IpcResult & { cancelled?: boolean }>(),
  cancelLlamaVulkanDownload: request<() => IpcResult>(),
  deleteLlamaVulkanBinary: request<() => IpcResult & { deletedCount?: number }>(),
  onLlamaVulkanDownloadProgress: push<LlamaVulkanDownloadProgress>(),
};
