import type { Logger } from '../../../shared/logger.ts';
import type { Push } from '../../core/hub/hub.ts';
import { resolveFailedGpuBackends } from './gpuStartOptions.ts';
import type { WhisperManager } from './whisperManager.ts';
import type { GpuBackend } from './whisperServerArgs.ts';

interface GpuSettings {
  /** Sets variables of the service and keeps them for its next start; null removes one. */
  syncStartupEnv(changes: {
    WHISPER_GPU_FAILED?: string | null;
    WHISPER_VULKAN_DEVICE?: string | null;
  }): void;
}

export interface GpuFailuresNeeds {
  logger: Logger;
  settings: GpuSettings;
  whisper: WhisperManager;
  push: Push;
}

/** Remembers which graphics back ends failed on this machine, so that no later start pays for trying them again. */
export class GpuFailures {
  readonly #needs: GpuFailuresNeeds;

  constructor(needs: GpuFailuresNeeds) {
    this.#needs = needs;
    const { settings, push, whisper } = needs;
    whisper.serverManager.on('cuda-fallback', () => {
      this.record('cuda');
      push.broadcastToWindows('onCudaFallbackNotification');
    });
    whisper.serverManager.on('gpu-fallback', () => {
      this.record('vulkan');
      push.broadcastToWindows('onGpuFallbackNotification');
    });
    whisper.serverManager.on('vulkan-device-pinned', ({ index }) =>
      settings.syncStartupEnv({ WHISPER_VULKAN_DEVICE: String(index) }),
    );
    whisper.serverManager.on('vulkan-device-pin-cleared', () =>
      settings.syncStartupEnv({ WHISPER_VULKAN_DEVICE: null }),
    );
  }

  list(): string[] {
    return resolveFailedGpuBackends(process.env.WHISPER_GPU_FAILED);
  }

  record(backend: GpuBackend): void {
    this.#store([...new Set([...this.list(), backend])]);
  }

  clear(backend: GpuBackend): void {
    this.#store(this.list().filter((failed) => failed !== backend));
  }

  /** Lets every back end try again. Answers whether the server starts anew. */
  retry(): boolean {
    this.#store([]);
    return this.applyPreference(this.#needs.whisper.currentServerModel);
  }

  /** Starts the server anew with this model, without waiting: a graphics server can take minutes. */
  applyPreference(model: string | null): boolean {
    if (!model) return false;
    const failed = (reason: unknown) =>
      this.#needs.logger.error('whisper-server GPU preference restart failed', reason);
    this.#needs.whisper.restartServerWithGpuPreference(model).then((answer) => {
      if (!answer.success) failed(answer.reason);
    }, failed);
    return true;
  }

  #store(backends: readonly string[]): void {
    this.#needs.settings.syncStartupEnv({ WHISPER_GPU_FAILED: backends.join(',') || null });
  }
}
