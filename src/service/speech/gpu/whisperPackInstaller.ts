/*
 * Changes a pack while no server runs, then brings the server back. Installing and removing follow
 * the same order: note the model and stop, change the disk, write the settings, clear the failure
 * mark and let `GpuFailures` start the noted model again.
 */
import { existsSync } from 'node:fs';
import type { DownloadProgress } from '../../../shared/bridge/localSpeechRecords.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import type { GpuFailures } from '../whisper/gpuFailures.ts';
import type { WhisperManager } from '../whisper/whisperManager.ts';
import type { GpuBackend } from '../whisper/whisperServerArgs.ts';
import type { GpuBinaryManager } from './gpuBinaryManager.ts';

export interface WhisperPackInstallerNeeds {
  whisper: WhisperManager;
  gpuFailures: GpuFailures;
  environment: Pick<EnvironmentManager, 'syncStartupEnv'>;
}

const SWITCHED_ON = {
  cuda: { WHISPER_CUDA_ENABLED: 'true' },
  vulkan: { WHISPER_VULKAN_ENABLED: 'true' },
} as const;
/**
 * Null takes a setting away. For Vulkan the chosen device goes too.
 */
const FORGOTTEN = {
  cuda: { WHISPER_CUDA_ENABLED: null },
  vulkan: { WHISPER_VULKAN_ENABLED: null, WHISPER_VULKAN_DEVICE: null },
} as const;

/** Keeps three things in step: the pack on the disk, the settings about it, and the server that runs. */
export class WhisperPackInstaller {
  readonly #needs: WhisperPackInstallerNeeds;

  constructor(needs: WhisperPackInstallerNeeds) {
    this.#needs = needs;
  }

  /** Answers whether the server starts anew on the pack. */
  async install(
    backend: GpuBackend,
    pack: GpuBinaryManager,
    onProgress: (progress: DownloadProgress) => void,
  ): Promise<boolean> {
    const { environment } = this.#needs;
    const model = await this.#stopServer();
    await pack.download((downloadedBytes, totalBytes) => {
      // An unknown size arrives as 0 and would divide by zero, so it reports 0 percent. 50 of 200
      // bytes give 25.
      const percentage = totalBytes > 0 ? Math.round((downloadedBytes / totalBytes) * 100) : 0;
      onProgress({ downloadedBytes, totalBytes, percentage });
    });
    // A download that fails throws before this line, so it does not switch the setting on.
    environment.syncStartupEnv(SWITCHED_ON[backend]);
    return this.#restart(backend, model);
  }

  async remove(
    backend: GpuBackend,
    pack: GpuBinaryManager,
  ): Promise<{ deletedCount: number; freedBytes: number }> {
    // Nothing to delete, so the server keeps running and the settings stay. Vulkan goes on
    // regardless, which also clears its settings.
    if (backend === 'cuda' && !existsSync(pack.binDir)) return { deletedCount: 0, freedBytes: 0 };
    const model = await this.#stopServer();
    const removed = await pack.delete();
    this.#needs.environment.syncStartupEnv(FORGOTTEN[backend]);
    this.#restart(backend, model);
    return removed;
  }

  /** Windows replaces and deletes no program that runs. Answers the model that was loaded. */
  async #stopServer(): Promise<string | null> {
    const { whisper } = this.#needs;
    // Has to be read while the server still runs.
    const model = whisper.currentServerModel;
    await whisper.stopServer();
    return model;
  }

  #restart(backend: GpuBackend, model: string | null): boolean {
    const { gpuFailures } = this.#needs;
    // Must come first, or the preference would be applied with the old failure still on record.
    gpuFailures.clear(backend);
    return gpuFailures.applyPreference(model);
  }
}
