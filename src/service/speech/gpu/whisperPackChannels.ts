/*
 * Answers what a window asks about the packs: their state, download, cancelling, deletion, and the
 * notice about packs to download again. State is read from the managers and the detection, while
 * installing and removing go through one `WhisperPackInstaller`, which also looks after the
 * running server. Progress is pushed to the window that asked, and a failed download comes back as
 * an answer and not as a rejection.
 */
import { whisperPackMembers } from '../../../shared/bridge/localSpeech.ts';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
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

export interface WhisperPackChannelNeeds extends WhisperPackInstallerNeeds {
  detection: GpuDetection;
  /** Null where there are none to download. */
  packs: WhisperPacks | null;
  notice: GpuPackMigrationNotice;
  logger: Logger;
}

/** The builds of the whisper server for graphics cards. */
export function registerWhisperPackChannels(hub: Hub, needs: WhisperPackChannelNeeds): void {
  const { detection, packs, notice, gpuFailures, logger } = needs;
  const installer = new WhisperPackInstaller(needs);

  const stateOf = (backend: GpuBackend) => {
    // Without packs the defaults apply, so a window gets `downloaded` and `downloading` as false
    // and needs no case of its own.
    const { downloaded = false, downloading = false } = packs?.[backend].getStatus() ?? {};
    const offered = packs?.[backend].isOffered() ?? false;
    return {
      downloaded,
      downloading,
      offered,
      ...(packs && { gpuFailed: gpuFailures.list().includes(backend) }),
    };
  };
  // `willRestart` tells whether a server is starting on the pack. It may not be up yet when the
  // answer arrives.
  const install = async (backend: GpuBackend, onProgress: (progress: DownloadProgress) => void) => {
    const isCuda = backend === 'cuda';
    if (!packs)
      return { success: false, error: `${isCuda ? 'CUDA' : 'Vulkan'} not supported on this platform` };
    try {
      return { success: true, willRestart: await installer.install(backend, packs[backend], onProgress) };
    } catch (failure) {
      // Cancelling is the user's wish, so it is not logged as an error. A cancelled Vulkan
      // download takes the general way below.
      if (isCuda && failure instanceof DownloadError && failure.isAbort) {
        return { success: false, error: 'Download cancelled by user' };
      }
      logger.error(`${isCuda ? 'CUDA' : 'Vulkan whisper'} binary download failed`, failure);
      return toIpcFailure(failure);
    }
  };

  hub.handle(whisperPackMembers, {
    whisperGpuRetry: () => ({ success: true, willRestart: gpuFailures.retry() }),

    getCudaWhisperStatus: async () => ({
      ...stateOf('cuda'),
      path: packs?.cuda.getBinaryPath() ?? null,
      gpuInfo: await detection.detectNvidiaGpu(),
    }),
    downloadCudaWhisperBinary: (window) =>
      install('cuda', (progress) => hub.push.to(window, 'onCudaDownloadProgress', progress)),
    // Answers at once whether there was anything to cancel. The download that was stopped answers
    // its own caller separately.
    cancelCudaWhisperDownload: () => {
      if (!packs) return { success: false };
      return packs.cuda.cancelDownload()
        ? { success: true, message: 'Download cancelled' }
        : { success: false, error: 'No active download to cancel' };
    },
    deleteCudaWhisperBinary: async () => {
      // `asset` is missing where the pack has no build for the machine, such as linux-arm64,
      // although `packs` exists there.
      if (!packs?.cuda.asset) return { success: false, error: 'Not supported on this platform' };
      const { deletedCount, freedBytes } = await installer.remove('cuda', packs.cuda);
      const freed = { freed_bytes: freedBytes, freed_mb: mebibytes(freedBytes) };
      // Deleting nothing counts as a failure for CUDA. The Vulkan channel below reports success
      // even with a count of 0.
      return { success: deletedCount > 0, deleted_count: deletedCount, ...freed };
    },

    getVulkanWhisperStatus: async () => {
      // Neither detection depends on the other, so both run at the same time.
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
    // Clears only what is pending. Packs already told of stay remembered and are not announced
    // again by `recordOnce`.
    dismissGpuPackMigrationNotice: () => {
      notice.clear();
      return { success: true };
    },
  });
}
