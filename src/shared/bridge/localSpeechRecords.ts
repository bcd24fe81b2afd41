import type { IpcFailureMetadata } from '../ipcResult.ts';

// Sizes are bytes, those of fields that end in `_mb` whole mebibytes; percentages go from 0 to 100.

/** One NVIDIA card of the card picker. */
export interface GpuDevice {
  index: number;
  uuid: string;
  name: string;
  vramMb: number;
}

export interface GpuInfo {
  hasNvidiaGpu: boolean;
  gpuName?: string;
  driverVersion?: string;
  vramMb?: number;
  computeCap?: number;
  cudaSupported?: boolean;
  detectionSource?: 'wmi';
  /** Names of the libraries that the system lacks. */
  cudaRuntimeMissing?: string[];
}

export interface VulkanGpuResult {
  available: boolean;
  deviceName?: string | null;
  error?: string;
}

export interface CudaWhisperStatus {
  downloaded: boolean;
  downloading: boolean;
  /** False where this version includes no such build: a download must not be offered. */
  offered?: boolean;
  path: string | null;
  gpuInfo: GpuInfo;
  /** It fell back to the processor and stays off until the user retries. */
  gpuFailed?: boolean;
}

export interface VulkanWhisperStatus {
  downloaded: boolean;
  downloading: boolean;
  offered?: boolean;
  vulkan: VulkanGpuResult;
  hasNvidiaGpu: boolean;
  gpuFailed?: boolean;
}

export interface DownloadProgress {
  downloadedBytes: number;
  totalBytes: number;
  percentage: number;
}

export interface WhisperServerStatus {
  available: boolean;
  running: boolean;
  port: number | null;
  hostname: string;
  /** A whisper server on the local network instead of a child process. */
  isRemote: boolean;
  modelPath: string | null;
  modelName: string | null;
  /** What the running server really uses. */
  gpuBackend: 'cuda' | 'vulkan' | null;
  gpuAccelerated: boolean;
}

export interface ParakeetServerStatus {
  available: boolean;
  running: boolean;
  starting: boolean;
  port: number | null;
  /** The served model, else the one being started. */
  modelName: string | null;
}

export interface WhisperCheckResult {
  installed: boolean;
  working: boolean;
  path?: string;
}

export interface WhisperModelResult extends IpcFailureMetadata {
  success: boolean;
  model: string;
  downloaded: boolean;
  path?: string;
  size_bytes?: number;
  size_mb?: number;
  /** The small English recogniser answers in this model's place, and must not be called by its name. */
  standIn?: boolean;
  /** It has just been downloaded, and the small English recogniser answers until the application starts again. */
  needsRestart?: boolean;
  isDownloading?: boolean;
  /** The downloaded archive is being unpacked. */
  isInstalling?: boolean;
  downloadProgress?: number;
  downloadedBytes?: number;
  totalBytes?: number;
}
export type ParakeetModelResult = WhisperModelResult;

export interface WhisperModelDeleteResult extends IpcFailureMetadata {
  success: boolean;
  model: string;
  deleted: boolean;
  freed_bytes?: number;
  freed_mb?: number;
}
export type ParakeetModelDeleteResult = WhisperModelDeleteResult;

export interface WhisperModelsListResult {
  success: boolean;
  models: WhisperModelResult[];
  cache_dir: string;
}
export type ParakeetModelsListResult = WhisperModelsListResult;

export interface ModelsDeletedResult extends IpcFailureMetadata {
  success: boolean;
  deleted_count?: number;
  freed_bytes?: number;
  freed_mb?: number;
}

export interface WhisperDownloadProgressData extends IpcFailureMetadata {
  type: 'progress' | 'installing' | 'complete' | 'error';
  model: string;
  percentage?: number;
  downloaded_bytes?: number;
  total_bytes?: number;
  /** An event below the one that a window holds for the model is stale. */
  sequence?: number;
}
export type ParakeetDownloadProgressData = WhisperDownloadProgressData;

/** One running download of a local model. */
export interface LocalModelDownloadStatus {
  modelType: 'whisper' | 'parakeet' | 'llm' | 'qwen';
  modelId: string;
  phase: 'downloading' | 'installing';
  progress: number;
  downloadedBytes: number;
  totalBytes: number;
  /** From one counter for all downloads, raised at every start, update and finish. */
  sequence: number;
}

export interface ParakeetCheckResult {
  installed: boolean;
  working: boolean;
  supported?: boolean;
  path?: string;
  code?: 'PARAKEET_UNSUPPORTED_OS';
  message?: string;
  minimumMacOSVersion?: string;
}

export interface ParakeetTranscriptionResult extends IpcFailureMetadata {
  success: boolean;
  text?: string;
  /** The engine cut the text short. */
  warning?: 'truncated';
  message?: string;
}

export interface FFmpegAvailabilityResult {
  available: boolean;
  path?: string;
  error?: string;
}

interface EngineDiagnostics {
  platform: string;
  arch: string;
  resourcesPath?: string | null;
  isPackaged: boolean;
  modelsDir: string;
  models: string[];
}
export interface AudioDiagnosticsResult extends EngineDiagnostics {
  ffmpeg: FFmpegAvailabilityResult;
  whisperServer: { available: boolean; path?: string };
}
export interface ParakeetDiagnosticsResult extends EngineDiagnostics {
  sherpaOnnx: { available: boolean; path?: string };
}
