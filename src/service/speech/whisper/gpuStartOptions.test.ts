/*
 * Puts packs and environment variables through chooseGpuBackend, row by row, and expects at most
 * one back end, with "processor" standing for both flags being false.
 */
import { expect, test } from 'vitest';
import { chooseGpuBackend } from './gpuStartOptions.ts';

const installed = { isDownloaded: () => true };
const both = { cuda: installed, vulkan: installed };

// Flags count in any case, and the list of failures may hold blanks and empty entries: " cuda ,"
// is read as "cuda" alone.
test.each([
  ['nothing set', both, {}, 'cuda'],
  ['CUDA switched off', both, { WHISPER_CUDA_ENABLED: 'FALSE' }, 'vulkan'],
  ['CUDA failed before', both, { WHISPER_GPU_FAILED: ' cuda ,' }, 'vulkan'],
  ['both failed before', both, { WHISPER_GPU_FAILED: 'cuda,vulkan' }, 'processor'],
  ['no CUDA pack', { cuda: { isDownloaded: () => false }, vulkan: installed }, {}, 'vulkan'],
  ['no packs at all', {}, { WHISPER_CUDA_ENABLED: 'true' }, 'processor'],
])('with %s the server runs on the expected back end', (_, packs, environment, backend) => {
  expect(chooseGpuBackend(packs, environment)).toEqual({
    useCuda: backend === 'cuda',
    useVulkan: backend === 'vulkan',
  });
});
