/*
 * Answers a window's calls about whisper server builds for graphics cards with fixed values,
 * without examining the machine or touching the disk. Each call still gets a regular record, so
 * the caller sees a refusal and not an unhandled request.
 */
import { gpuMembers } from '../../../shared/bridge/localSpeech.ts';
import { only } from '../../../shared/bridge/member.ts';
import { llamaServerMembers } from '../../../shared/bridge/reasoning.ts';
import type { Hub } from '../../main/hub.ts';

/** There is no build of the whisper server for graphics cards to download, so no card counts as usable. */
export function registerGpuPackChannels(hub: Hub): void {
  // Spread into both status answers, which keeps the CUDA and Vulkan records alike in these
  // fields.
  const nothingInstalled = { downloaded: false, downloading: false };
  const nothingDone = { success: false, error: 'Not supported on this platform' };
  hub.handle(
    only(
      gpuMembers,
      'getCudaWhisperStatus',
      'downloadCudaWhisperBinary',
      'cancelCudaWhisperDownload',
      'deleteCudaWhisperBinary',
      'getVulkanWhisperStatus',
      'downloadVulkanWhisperBinary',
      'cancelVulkanWhisperDownload',
      'deleteVulkanWhisperBinary',
    ),
    {
      // No card is reported even on a machine that has one.
      getCudaWhisperStatus: () => ({ ...nothingInstalled, path: null, gpuInfo: { hasNvidiaGpu: false } }),
      downloadCudaWhisperBinary: () => ({ success: false, error: 'CUDA not supported on this platform' }),
      // No download can be running here, so there is nothing to cancel.
      cancelCudaWhisperDownload: () => ({ success: false }),
      deleteCudaWhisperBinary: () => nothingDone,
      getVulkanWhisperStatus: () => ({
        ...nothingInstalled,
        vulkan: { available: false },
        hasNvidiaGpu: false,
      }),
      downloadVulkanWhisperBinary: () => ({ success: false, error: 'Vulkan not supported on this platform' }),
      cancelVulkanWhisperDownload: () => ({ success: false }),
      deleteVulkanWhisperBinary: () => nothingDone,
    },
  );
  // `only` limits this to one member of the language-model group; the others are not answered
  // here.
  hub.handle(only(llamaServerMembers, 'detectVulkanGpu'), { detectVulkanGpu: () => ({ available: false }) });
}
