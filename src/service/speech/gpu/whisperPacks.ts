import type { GpuBackend } from '../whisper/whisperServerArgs.ts';
import {
  GpuBinaryManager,
  type GpuPackConfig,
  type GpuPackNeeds,
  type PackAsset,
} from './gpuBinaryManager.ts';

/** Of Microsoft's compiler. A server on Windows does not start without them. */
const WINDOWS_MSVC_RUNTIME_LIBRARIES = [
  'msvcp140.dll',
  'vcruntime140.dll',
  'vcruntime140_1.dll',
  'vcomp140.dll',
] as const;

export type WhisperPacks = Record<GpuBackend, GpuBinaryManager>;

const server = (machine: string, backend: GpuBackend, approxSize: number): PackAsset => ({
  archive: `whisper-server-${machine}-${backend}.zip`,
  approxSize,
  program: `whisper-server-${machine}-${backend}${machine.startsWith('win32') ? '.exe' : ''}`,
});
const windowsLibraries = {
  libraries: /\.dll$/i,
  requiredLibraries: WINDOWS_MSVC_RUNTIME_LIBRARIES,
};

export const WHISPER_PACKS: Readonly<Record<GpuBackend, GpuPackConfig>> = {
  cuda: {
    name: 'CUDA whisper',
    dirName: 'whisper-cuda',
    release: { component: 'whisper-cpp' },
    assets: {
      'win32-x64': { ...server('win32-x64', 'cuda', 772_876_247), ...windowsLibraries },
      'linux-x64': { ...server('linux-x64', 'cuda', 218_743_566), libraries: /\.so(\.[.\d]+)?$/ },
    },
  },
  vulkan: {
    name: 'Vulkan whisper',
    dirName: 'whisper-vulkan',
    release: { component: 'whisper-cpp' },
    assets: {
      'win32-x64': { ...server('win32-x64', 'vulkan', 23_658_591), ...windowsLibraries },
      'linux-x64': server('linux-x64', 'vulkan', 24_013_074),
    },
  },
};

/** Null on macOS, whose server uses the graphics card by itself. */
export function createWhisperPacks(needs: GpuPackNeeds, platform = process.platform): WhisperPacks | null {
  if (platform === 'darwin') return null;
  return {
    cuda: new GpuBinaryManager(WHISPER_PACKS.cuda, needs),
    vulkan: new GpuBinaryManager(WHISPER_PACKS.vulkan, needs),
  };
}
