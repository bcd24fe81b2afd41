/*
 * Describes the CUDA and Vulkan builds of the whisper server for each machine and makes a manager
 * for each backend. A machine that is not listed still gets its managers, but they have no
 * `asset`.
 */
import { WHISPER_CPP_COMPONENT, WINDOWS_MSVC_RUNTIME_LIBRARIES } from '../whisper/whisperCppRelease.ts';
import type { GpuBackend } from '../whisper/whisperServerArgs.ts';
import {
  GpuBinaryManager,
  type GpuPackConfig,
  type GpuPackNeeds,
  type PackAsset,
} from './gpuBinaryManager.ts';

export type WhisperPacks = Record<GpuBackend, GpuBinaryManager>;

/**
 * 'win32-x64' and 'cuda' give whisper-server-win32-x64-cuda.zip, with the same name ending in .exe
 * inside.
 */
function server(machine: string, backend: GpuBackend, approxSize: number): PackAsset {
  const name = `whisper-server-${machine}-${backend}`;
  const program = machine.startsWith('win32') ? `${name}.exe` : name;
  return { assetName: `${name}.zip`, approxSize, binaryName: program, outputName: program };
}
const windowsLibraries = {
  libPattern: /\.dll$/i,
  requiredLibraries: WINDOWS_MSVC_RUNTIME_LIBRARIES,
};

/**
 * A `libPattern` also decides the migration: a pack with one is removed from the old shared
 * folder, while Vulkan for Linux has none and is moved.
 */
export const WHISPER_PACKS: Readonly<Record<GpuBackend, GpuPackConfig>> = {
  cuda: {
    name: 'CUDA whisper',
    dirName: 'whisper-cuda',
    binaryRelease: WHISPER_CPP_COMPONENT,
    assets: {
      'win32-x64': { ...server('win32-x64', 'cuda', 772_876_247), ...windowsLibraries },
      'linux-x64': { ...server('linux-x64', 'cuda', 218_743_566), libPattern: /\.so(\.[.\d]+)?$/ },
    },
  },
  vulkan: {
    name: 'Vulkan whisper',
    dirName: 'whisper-vulkan',
    binaryRelease: WHISPER_CPP_COMPONENT,
    assets: {
      'win32-x64': { ...server('win32-x64', 'vulkan', 23_658_591), ...windowsLibraries },
      'linux-x64': server('linux-x64', 'vulkan', 24_013_074),
    },
  },
};

/** Null on macOS, whose server uses the graphics card by itself. */
export function createWhisperPacks(needs: GpuPackNeeds, platform = process.platform): WhisperPacks | null {
  // Looks at `platform` and not at `needs.machine`, so callers have to keep the two in agreement.
  if (platform === 'darwin') return null;
  return {
    cuda: new GpuBinaryManager(WHISPER_PACKS.cuda, needs),
    vulkan: new GpuBinaryManager(WHISPER_PACKS.vulkan, needs),
  };
}
