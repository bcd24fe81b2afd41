/*
 * Tells `GpuBinaryManager` which archive of a llama.cpp release fits the machine and which files
 * to take from it.
 */
import { RELEASE_RECORDS } from '../../../shared/config/modelRegistry/publishedFiles.ts';
import { GpuBinaryManager, type GpuPackNeeds } from './gpuBinaryManager.ts';

const LLAMA_CPP_TAG = 'b9763';
const BIN_SUBDIR = 'llama-vulkan';

/** The build of the language-model server for graphics cards, from its authors' release. */
export class LlamaVulkanManager extends GpuBinaryManager {
  constructor(needs: GpuPackNeeds) {
    // An empty variable counts as unset. Encoding keeps a tag with a slash within one segment of
    // the address.
    const tag = encodeURIComponent(process.env.LLAMA_CPP_VERSION || LLAMA_CPP_TAG);
    // The patterns leave the version open: llama-b9763-bin-win-vulkan-x64.zip matches.
    // `outputName` gives the program a name of its own on the disk.
    super(
      {
        name: 'Vulkan llama',
        dirName: BIN_SUBDIR,
        releaseUrl: `${RELEASE_RECORDS}/ggml-org/llama.cpp/releases/tags/${tag}`,
        assets: {
          'win32-x64': {
            assetPattern: /^llama-.*-bin-win-vulkan-x64\.zip$/,
            binaryName: 'llama-server.exe',
            outputName: 'llama-server-vulkan.exe',
            libPattern: /\.dll$/i,
          },
          'linux-x64': {
            assetPattern: /^llama-.*-bin-ubuntu-vulkan-x64\.tar\.gz$/,
            binaryName: 'llama-server',
            outputName: 'llama-server-vulkan',
            libPattern: /\.so(\.\d+)*$/,
          },
        },
      },
      needs,
    );
  }
}
