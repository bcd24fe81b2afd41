import type { Logger } from '../../../shared/logger.ts';
import { GpuDetection, type GpuDetectionNeeds } from './gpuDetection.ts';
import { GpuPackMigrationNotice } from './gpuPackMigrationNotice.ts';
import { LlamaVulkanManager } from './llamaVulkanManager.ts';
import { detectOrphanedGpuPacks, migrateLegacyBinDir } from './migrateLegacyBinDir.ts';
import { createWhisperPacks } from './whisperPacks.ts';

interface GpuSupportNeeds extends Pick<GpuDetectionNeeds, 'graphics'> {
  userData: string;
  logger: Logger;
}

/** What the machine's graphics cards can do, and the server builds that the user has downloaded for them. */
export function createGpuSupport({ userData, logger, graphics }: GpuSupportNeeds) {
  const { platform, env: environment } = process;
  const packs = createWhisperPacks({ userData, logger });
  const llamaPack = new LlamaVulkanManager({ userData, logger });
  const notice = new GpuPackMigrationNotice(userData);
  return {
    detection: new GpuDetection({ platform, environment, logger, graphics }),
    packs,
    llamaPack,
    notice,
    /** Puts packs of earlier versions in order. Before any server starts. */
    healPacks(): void {
      if (!packs) return;
      notice.record(migrateLegacyBinDir([...Object.values(packs), llamaPack], logger));
      notice.recordOnce(
        detectOrphanedGpuPacks([
          { manager: packs.cuda, enabledEnvVar: 'WHISPER_CUDA_ENABLED' },
          { manager: packs.vulkan, enabledEnvVar: 'WHISPER_VULKAN_ENABLED' },
          { manager: llamaPack, enabledEnvVar: 'LLAMA_VULKAN_ENABLED' },
        ]),
      );
    },
  };
}
