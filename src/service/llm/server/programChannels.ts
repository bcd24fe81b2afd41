import { only } from '../../../shared/bridge/member.ts';
import { llamaServerMembers } from '../../../shared/bridge/reasoning.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { DownloadError } from '../../core/network/downloads/downloadError.ts';
import type { GpuBinaryManager } from '../../speech/gpu/gpuBinaryManager.ts';
import { llamaCppInstaller } from './llamaCppInstaller.ts';
import type { LlamaServerManager } from './llamaServer.ts';

export interface ProgramChannelNeeds {
  userData: string;
  server: LlamaServerManager;
  vulkanPack: GpuBinaryManager;
  environment: Pick<EnvironmentManager, 'syncStartupEnv'>;
  logger: Logger;
}

const members = only(
  llamaServerMembers,
  'llamaCppCheck',
  'llamaCppInstall',
  'llamaCppUninstall',
  'getLlamaVulkanStatus',
  'downloadLlamaVulkanBinary',
  'cancelLlamaVulkanDownload',
  'deleteLlamaVulkanBinary',
);

/** The programs of the language-model server: one that the user installed, and the pack for graphics cards. */
export function registerProgramChannels(hub: Hub, needs: ProgramChannelNeeds): void {
  const { server, vulkanPack, environment, logger } = needs;
  const installer = llamaCppInstaller(needs.userData);
  /** Windows replaces and deletes no library that is in use. */
  const releasePack = () => server.getStatus().backend === 'vulkan' && server.stop();

  hub.handle(members, {
    llamaCppCheck: () => installer.check(),
    llamaCppInstall: () => installer.install(),
    llamaCppUninstall: () => installer.uninstall(),
    getLlamaVulkanStatus: () => vulkanPack.getStatus(),
    downloadLlamaVulkanBinary: async (window) => {
      try {
        await releasePack();
        await vulkanPack.download((downloaded, total) => {
          const percentage = total > 0 ? Math.round((downloaded / total) * 100) : 0;
          hub.push.to(window, 'onLlamaVulkanDownloadProgress', { downloaded, total, percentage });
        });
        environment.syncStartupEnv({ LLAMA_VULKAN_ENABLED: 'true', LLAMA_GPU_BACKEND: null });
        // The next request starts it on the pack.
        await server.stop();
        return { success: true };
      } catch (failure) {
        if (failure instanceof DownloadError && failure.isAbort) return { success: false, cancelled: true };
        logger.error('Vulkan binary download failed', failure);
        return { success: false, error: messageOf(failure) };
      }
    },
    cancelLlamaVulkanDownload: () => ({ success: vulkanPack.cancelDownload() }),
    deleteLlamaVulkanBinary: async () => {
      try {
        await releasePack();
        const { deletedCount } = await vulkanPack.delete();
        environment.syncStartupEnv({ LLAMA_VULKAN_ENABLED: null, LLAMA_GPU_BACKEND: null });
        return { success: true, deletedCount };
      } catch (failure) {
        return { success: false, error: messageOf(failure) };
      }
    },
  });
}
