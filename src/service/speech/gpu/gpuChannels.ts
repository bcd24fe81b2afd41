import { gpuMembers } from '../../../shared/bridge/localSpeech.ts';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
import { only } from '../../../shared/bridge/member.ts';
import { llamaServerMembers } from '../../../shared/bridge/reasoning.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import { DownloadError } from '../../core/network/downloads/downloadError.ts';
import { mebibytes } from '../models/modelRecords.ts';
import type { GpuBackend } from '../whisper/whisperServerArgs.ts';
import type { GpuDetection } from './gpuDetection.ts';
import type { GpuPackMigrationNotice } from './gpuPackMigrationNotice.ts';
import { WhisperPackInstaller, type WhisperPackInstallerNeeds } from './whisperPackInstaller.ts';
import type { WhisperPacks } from './whisperPacks.ts';

export interface GpuChannelNeeds extends WhisperPackInstallerNeeds {
  detection: GpuDetection;
  /** Null where there are none to download. */
  packs: WhisperPacks | null;
  notice: GpuPackMigrationNotice;
  /** Starts the language-model server anew, if it runs. */
  restartLanguageModelServer?(): Promise<unknown>;
  logger: Logger;
}

const CARD_SETTINGS = {
  transcription: 'TRANSCRIPTION_GPU_UUID',
  intelligence: 'INTELLIGENCE_GPU_UUID',
} as const;
type Purpose = keyof typeof CARD_SETTINGS;

const isPurpose = (value: unknown): value is Purpose => value === 'transcription' || value === 'intelligence';
/** Empty for no choice. The identifier becomes a variable of the service and its children. */
const isCardId = (value: unknown): value is string =>
  typeof value === 'string' && /^(GPU-[A-Za-z0-9-]+)?$/.test(value);

/** Graphics cards, and the builds of the whisper server that use them. */
export function registerGpuChannels(hub: Hub, needs: GpuChannelNeeds): void {
  const { detection, packs, notice, whisper, gpuFailures, environment, logger } = needs;
  const installer = new WhisperPackInstaller(needs);

  const stateOf = (backend: GpuBackend) => {
    const { downloaded = false, downloading = false } = packs?.[backend].getStatus() ?? {};
    const offered = packs?.[backend].isOffered() ?? false;
    return {
      downloaded,
      downloading,
      offered,
      ...(packs && { gpuFailed: gpuFailures.list().includes(backend) }),
    };
  };
  const install = async (backend: GpuBackend, onProgress: (progress: DownloadProgress) => void) => {
    const isCuda = backend === 'cuda';
    if (!packs)
      return { success: false, error: `${isCuda ? 'CUDA' : 'Vulkan'} not supported on this platform` };
    try {
      return { success: true, willRestart: await installer.install(backend, packs[backend], onProgress) };
    } catch (failure) {
      if (isCuda && failure instanceof DownloadError && failure.isAbort) {
        return { success: false, error: 'Download cancelled by user' };
      }
      logger.error(`${isCuda ? 'CUDA' : 'Vulkan whisper'} binary download failed`, failure);
      return toIpcFailure(failure);
    }
  };
  const restart = async (purpose: Purpose, change: { from: string; to: string }) => {
    if (purpose === 'intelligence') {
      logger.info('Restarting llama-server for GPU change', change);
      await needs.restartLanguageModelServer?.();
    } else if (whisper.getServerStatus().running) {
      logger.info('Restarting whisper-server for GPU change', change);
      await whisper.restartServerWithGpuPreference();
    }
  };

  hub.handle(gpuMembers, {
    listGpus: () => detection.listNvidiaGpus(),
    detectGpu: () => detection.detectNvidiaGpu(),
    getGpuDeviceIndex: (_window, purpose) =>
      (isPurpose(purpose) && process.env[CARD_SETTINGS[purpose]]) || '',
    setGpuDeviceIndex: async (_window, purpose, id) => {
      if (!isPurpose(purpose) || !isCardId(id)) return { success: false };
      const setting = CARD_SETTINGS[purpose];
      const from = process.env[setting] ?? '';
      if (id === from) return { success: true };
      environment.syncStartupEnv({ [setting]: id || null });
      try {
        await restart(purpose, { from, to: id });
      } catch (failure) {
        logger.error('Failed to restart server after GPU change', { purpose }, failure);
      }
      return { success: true };
    },
    whisperGpuRetry: () => ({ success: true, willRestart: gpuFailures.retry() }),

    getCudaWhisperStatus: async () => ({
      ...stateOf('cuda'),
      path: packs?.cuda.getBinaryPath() ?? null,
      gpuInfo: await detection.detectNvidiaGpu(),
    }),
    downloadCudaWhisperBinary: (window) =>
      install('cuda', (progress) => hub.push.to(window, 'onCudaDownloadProgress', progress)),
    cancelCudaWhisperDownload: () => {
      if (!packs) return { success: false };
      return packs.cuda.cancelDownload()
        ? { success: true, message: 'Download cancelled' }
        : { success: false, error: 'No active download to cancel' };
    },
    deleteCudaWhisperBinary: async () => {
      if (!packs?.cuda.asset) return { success: false, error: 'Not supported on this platform' };
      const { deletedCount, freedBytes } = await installer.remove('cuda', packs.cuda);
      const freed = { freed_bytes: freedBytes, freed_mb: mebibytes(freedBytes) };
      return { success: deletedCount > 0, deleted_count: deletedCount, ...freed };
    },

    getVulkanWhisperStatus: async () => {
      const [vulkan, { hasNvidiaGpu }] = await Promise.all([
        detection.detectVulkanGpu(),
        detection.detectNvidiaGpu(),
      ]);
      return { ...stateOf('vulkan'), vulkan, hasNvidiaGpu };
    },
    downloadVulkanWhisperBinary: (window) =>
      install('vulkan', (progress) => hub.push.to(window, 'onVulkanWhisperDownloadProgress', progress)),
    cancelVulkanWhisperDownload: () => ({ success: packs?.vulkan.cancelDownload() ?? false }),
    deleteVulkanWhisperBinary: async () => {
      if (!packs) return { success: false };
      const { deletedCount } = await installer.remove('vulkan', packs.vulkan);
      return { success: true, deletedCount };
    },

    getGpuPackMigrationNotice: () => notice.read(),
    dismissGpuPackMigrationNotice: () => {
      notice.clear();
      return { success: true };
    },
  });
  hub.handle(only(llamaServerMembers, 'detectVulkanGpu'), {
    detectVulkanGpu: () => detection.detectVulkanGpu(),
  });
}
