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

function server(machine: string, backend: GpuBackend, approxSize: number): PackAsset {
  const name = `whisper-server-${machine}-${backend}`;
  const program = machine.startsWith('win32') ? `${name}.exe` : name;
  return { assetName: `${name}.zip`, approxSize, binaryName: program, outputName: program };
}
const windowsLibraries = {
  libPattern: /\.dll$/i,
  requiredLibraries: WINDOWS_MSVC_RUNTIME_LIBRARIES,
};

export const WHISPER_PACKS: Readonly<Record<GpuBackend, GpuPackConfig>> = {
  cuda: {
    name: 'CUDA whisper',
    dirName: 'whisper-cuda',
    binaryRelease: 'whisper-cpp',
    assets: {
      'win32-x64': { ...server('win32-x64', 'cuda', 772_876_247), ...windowsLibraries },
      'linux-x64': { ...server('linux-x64', 'cuda', 218_743_566), libPattern: /\.so(\.[.\d]+)?$/ },
    },
  },
  vulkan: {
    name: 'Vulkan whisper',
    dirName: 'whisper-vulkan',
    binaryRelease: 'whisper-cpp',
    assets: {
      'win32-x64': { ...server('win32-x64', 'vulkan', 23_658_591), ...windowsLibraries },
      'linux-x64': server('linux-x64', 'vulkan', 24_013_074),
    },
  },
};

export class WhisperCudaManager extends GpuBinaryManager {
  constructor(needs: GpuPackNeeds) {
    super(WHISPER_PACKS.cuda, needs);
  }
}

export class WhisperVulkanManager extends GpuBinaryManager {
  constructor(needs: GpuPackNeeds) {
    super(WHISPER_PACKS.vulkan, needs);
  }
}

/** Null on macOS, whose server uses the graphics card by itself. */
export function createWhisperPacks(needs: GpuPackNeeds, platform = process.platform): WhisperPacks | null {
  if (platform === 'darwin') return null;
  return {
    cuda: new WhisperCudaManager(needs),
    vulkan: new WhisperVulkanManager(needs),
  };
}
