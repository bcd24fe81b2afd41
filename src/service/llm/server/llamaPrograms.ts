import { readFileSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import { platformToken, programName, resolveBinaryPath } from '../../core/processes/helperPrograms.ts';
import { isProcessAlive } from '../../core/processes/sidecarReaper.ts';
import type { GpuBinaryManager } from '../../speech/gpu/gpuBinaryManager.ts';

const NAME = 'llama-server';

export type Backend = 'metal' | 'vulkan' | 'cpu';
export type LlamaPrograms = Partial<Record<Backend, string | null>>;

/** Looked up at every start, so that a program counts as soon as it is there or gone. */
export function findLlamaPrograms(
  vulkanPack: Pick<GpuBinaryManager, 'getBinaryPath'>,
  platform: NodeJS.Platform = process.platform,
): LlamaPrograms {
  const forMachine = `${NAME}-${platformToken(platform)}`;
  if (platform === 'darwin') return { metal: resolveBinaryPath([forMachine, NAME]) };
  return {
    vulkan: vulkanPack.getBinaryPath(),
    cpu: resolveBinaryPath(
      [`${forMachine}-cpu`, forMachine, NAME].map((name) => programName(name, platform)),
    ),
  };
}

/** After the first start the server is built beside the running application. That build leaves its process id. */
export function isServerBeingBuilt(): boolean {
  const note = resolveBinaryPath(`${NAME}.preparing`);
  const pid = note ? attempt(() => Number(readFileSync(note, 'utf8')), 0) : 0;
  return pid > 0 && isProcessAlive(pid);
}
