import { bridge } from '../../bridge/index.ts';

export type WhisperGpuBackend = 'cuda' | 'vulkan';

/** What the service offers for each pack that lets the whisper server use a graphics card. */
export const WHISPER_PACKS = {
  cuda: {
    download: bridge.downloadCudaWhisperBinary,
    cancel: bridge.cancelCudaWhisperDownload,
    remove: bridge.deleteCudaWhisperBinary,
    onProgress: bridge.onCudaDownloadProgress,
  },
  vulkan: {
    download: bridge.downloadVulkanWhisperBinary,
    cancel: bridge.cancelVulkanWhisperDownload,
    remove: bridge.deleteVulkanWhisperBinary,
    onProgress: bridge.onVulkanWhisperDownloadProgress,
  },
} satisfies Record<WhisperGpuBackend, unknown>;

interface WhisperPack {
  backend: WhisperGpuBackend;
  isInstalled: boolean;
  /** False where this version includes no such build. */
  isOffered: boolean;
  /** It fell back to the processor and stays off until the user retries. */
  hasFailed: boolean;
}

/**
 * The pack for this machine. Cards that the CUDA build does not support fail at their first work, so they get the other
 * one, and a machine that already has the other one is not asked to download a second.
 */
export async function findWhisperPack(): Promise<WhisperPack | null> {
  const [cuda, vulkan] = await Promise.all([bridge.getCudaWhisperStatus(), bridge.getVulkanWhisperStatus()]);
  const pack = (
    backend: WhisperGpuBackend,
    { downloaded, gpuFailed = false, offered = true }: typeof cuda | typeof vulkan,
  ) => ({
    backend,
    isInstalled: downloaded,
    isOffered: offered,
    hasFailed: gpuFailed,
  });
  const runsCuda = cuda.gpuInfo.hasNvidiaGpu && cuda.gpuInfo.cudaSupported;
  if (runsCuda && (cuda.downloaded || !vulkan.downloaded)) return pack('cuda', cuda);
  return vulkan.vulkan.available ? pack('vulkan', vulkan) : null;
}
