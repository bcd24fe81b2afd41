import type { WhisperVadSettings } from '../config/whisperVad.ts';
import type { IpcResult } from '../ipcResult.ts';
import type { HowHeard } from '../speech/howHeard.ts';
import type {
  AudioDiagnosticsResult,
  CudaWhisperStatus,
  DownloadProgress,
  FFmpegAvailabilityResult,
  GpuDevice,
  GpuInfo,
  ModelsDeletedResult,
  ParakeetCheckResult,
  ParakeetDiagnosticsResult,
  ParakeetDownloadProgressData,
  ParakeetModelDeleteResult,
  ParakeetModelResult,
  ParakeetModelsListResult,
  ParakeetServerStatus,
  ParakeetTranscriptionResult,
  VulkanWhisperStatus,
  WhisperCheckResult,
  WhisperDownloadProgressData,
  WhisperModelDeleteResult,
  WhisperModelResult,
  WhisperModelsListResult,
  WhisperServerStatus,
} from './localSpeechRecords.ts';
import { eventFirst, push, request, signal } from './member.ts';

/** Passed on to the engine as they are. */
interface WhisperOptions {
  model?: string;
  language?: string;
  /** Turns voice-activity detection off for this call. */
  skipVad?: boolean;
  /** Names and other words that are to be spelled as the user does. */
  taughtWords?: string[];
  [option: string]: unknown;
}

interface WhisperTranscriptionResult extends IpcResult {
  text?: string;
  heard?: HowHeard;
  message?: string;
}

interface MessageResult extends IpcResult {
  message?: string;
}

export const whisperMembers = {
  transcribeLocalWhisper:
    request<(audio: Uint8Array, options?: WhisperOptions) => WhisperTranscriptionResult>(),
  checkWhisperInstallation: request<() => WhisperCheckResult>(),
  downloadWhisperModel: request<(modelName: string) => WhisperModelResult>(),
  onWhisperDownloadProgress: eventFirst<WhisperDownloadProgressData>(),
  checkModelStatus: request<(modelName: string) => WhisperModelResult>(),
  listWhisperModels: request<() => WhisperModelsListResult>(),
  deleteWhisperModel: request<(modelName: string) => WhisperModelDeleteResult>(),
  deleteAllWhisperModels: request<() => ModelsDeletedResult>(),
  cancelWhisperDownload: request<() => MessageResult>(),
  checkFFmpegAvailability: request<() => FFmpegAvailabilityResult>(),
  getAudioDiagnostics: request<() => AudioDiagnosticsResult>(),
  whisperServerStart:
    request<(modelName: string) => { success: true; port: number } | { success: false; reason: string }>(),
  whisperServerStop: request<() => void>(),
  whisperServerStatus: request<() => WhisperServerStatus>(),
  getModelCacheRoot: request<() => string>(),
  openWhisperModelsFolder: request<() => IpcResult>(),
};

export type GpuPurpose = 'transcription' | 'intelligence';

interface GpuPackDownloadResult extends IpcResult {
  /** The server restarts onto the pack. */
  willRestart?: boolean;
}

export const gpuMembers = {
  listGpus: request<() => GpuDevice[]>(),
  setGpuDeviceIndex: request<(purpose: GpuPurpose, uuid: string) => IpcResult>(),
  getGpuDeviceIndex: request<(purpose: GpuPurpose) => string>(),
  detectGpu: request<() => GpuInfo>(),
};

/** The optional packs that let the whisper server use a graphics card. */
export const whisperPackMembers = {
  whisperGpuRetry: request<() => { success: boolean; willRestart: boolean }>(),
  getCudaWhisperStatus: request<() => CudaWhisperStatus>(),
  downloadCudaWhisperBinary: request<() => GpuPackDownloadResult>(),
  cancelCudaWhisperDownload: request<() => IpcResult>(),
  deleteCudaWhisperBinary: request<() => IpcResult>(),
  onCudaDownloadProgress: push<DownloadProgress>(),
  onCudaFallbackNotification: signal(),
  getVulkanWhisperStatus: request<() => VulkanWhisperStatus>(),
  downloadVulkanWhisperBinary: request<() => GpuPackDownloadResult>(),
  cancelVulkanWhisperDownload: request<() => IpcResult>(),
  deleteVulkanWhisperBinary: request<() => IpcResult & { deletedCount?: number }>(),
  onVulkanWhisperDownloadProgress: push<DownloadProgress>(),
  onGpuFallbackNotification: signal(),
  /** Packs that must be downloaded again after an upgrade. */
  getGpuPackMigrationNotice: request<() => { packs: string[] } | null>(),
  dismissGpuPackMigrationNotice: request<() => IpcResult>(),
};

export const parakeetMembers = {
  transcribeLocalParakeet:
    request<
      (audio: Uint8Array, options?: { model?: string; language?: string }) => ParakeetTranscriptionResult
    >(),
  checkParakeetInstallation: request<() => ParakeetCheckResult>(),
  downloadParakeetModel: request<(modelName: string) => ParakeetModelResult>(),
  onParakeetDownloadProgress: eventFirst<ParakeetDownloadProgressData>(),
  checkParakeetModelStatus: request<(modelName: string) => ParakeetModelResult>(),
  listParakeetModels: request<() => ParakeetModelsListResult>(),
  deleteParakeetModel: request<(modelName: string) => ParakeetModelDeleteResult>(),
  deleteAllParakeetModels: request<() => ModelsDeletedResult>(),
  cancelParakeetDownload: request<() => MessageResult>(),
  getParakeetDiagnostics: request<() => ParakeetDiagnosticsResult>(),
  parakeetServerStart: request<(modelName: string) => { success: boolean; code?: string; reason?: string }>(),
  parakeetServerStop: request<() => void>(),
  parakeetServerStatus: request<() => ParakeetServerStatus>(),
};

interface WhisperVadResult extends IpcResult {
  config?: WhisperVadSettings;
}

export const voiceActivityMembers = {
  getWhisperVadConfig: request<() => WhisperVadResult>({ channel: 'whisper-vad-get-config' }),
  /** Changes what is given and answers all that now holds. */
  setWhisperVadConfig: request<(config: Partial<WhisperVadSettings>) => WhisperVadResult>({
    channel: 'whisper-vad-set-config',
  }),
};
