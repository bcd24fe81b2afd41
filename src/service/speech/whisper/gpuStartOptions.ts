import type { Environment } from '../../../shared/brand.ts';
import type { GpuBackend } from './whisperServerArgs.ts';

/** A downloaded build of the server for a graphics back end. */
export interface GpuPack {
  isDownloaded(): boolean;
}
export type GpuPacks = Partial<Record<GpuBackend, GpuPack | undefined>>;

export interface GpuStartOptions {
  useCuda: boolean;
  useVulkan: boolean;
}

/** Back ends that fell back to the processor on this machine, as `WHISPER_GPU_FAILED` lists them. */
export const resolveFailedGpuBackends = (value: string | undefined): string[] =>
  (value ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

/** A pack engages once it is on disk, unless it failed here or the user switched it off. CUDA comes first. */
export function chooseGpuBackend(packs: GpuPacks, environment: Environment): GpuStartOptions {
  const failed = resolveFailedGpuBackends(environment.WHISPER_GPU_FAILED);
  const isUsable = (backend: GpuBackend, flag: string | undefined) =>
    flag?.toLowerCase() !== 'false' && !failed.includes(backend) && packs[backend]?.isDownloaded() === true;
  const useCuda = isUsable('cuda', environment.WHISPER_CUDA_ENABLED);
  return { useCuda, useVulkan: !useCuda && isUsable('vulkan', environment.WHISPER_VULKAN_ENABLED) };
}
