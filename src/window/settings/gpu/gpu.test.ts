/*
 * Runs the whisper pack hook, the banner hook and the choice of eligible offers against a fake
 * service that answers for an invented machine. Each test describes its machine or settings,
 * mounts the hooks, and lets answers and polls arrive by moving fake time. State is read back from
 * the rendered hook, while the record of calls shows what the service was asked. The tests of a
 * downloaded pack share one flag, which the fake server reads at each poll, so flipping it between
 * two steps plays the server's move onto the card.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { type SettingsFields, useSettingsStore } from '../index.ts';
import { eligibleGpuOffers, type GpuOffers, NO_GPU_OFFERS } from './eligibleGpuOffers.ts';
import { useGpuBannerAvailability } from './useGpuBannerAvailability.ts';
import { useWhisperGpu } from './useWhisperGpu.ts';

/**
 * What a test leaves out takes the defaults in `startService`: a Vulkan card, but no CUDA support
 * and no pack.
 */
interface Machine {
  cudaSupported?: boolean;
  cudaPack?: boolean;
  vulkanGpu?: boolean;
  vulkanPack?: boolean;
}

/** A service on a machine with these cards and packs. */
function startService(machine: Machine, answers: Parameters<typeof fakeService>[0] = {}) {
  const { cudaSupported = false, cudaPack = false, vulkanGpu = true, vulkanPack = false } = machine;
  // `answers` is spread last, so a test can replace a default answer or add a member that the
  // defaults lack.
  const service = fakeService({
    getCudaWhisperStatus: () => ({
      downloaded: cudaPack,
      downloading: false,
      path: null,
      gpuInfo: { hasNvidiaGpu: true, cudaSupported },
    }),
    getVulkanWhisperStatus: () => ({
      downloaded: vulkanPack,
      downloading: false,
      vulkan: { available: vulkanGpu },
      hasNvidiaGpu: true,
    }),
    detectVulkanGpu: () => ({ available: vulkanGpu }),
    // Supported but not downloaded, so wherever a Vulkan card is found the language-model pack
    // counts as missing and the banner can offer it.
    getLlamaVulkanStatus: () => ({ supported: true, downloaded: false }),
    ...answers,
  });
  // Ties the service to the running test, so callers need no teardown of their own even when an
  // assertion fails.
  onTestFinished(service.stop);
  return service;
}

/** Everything runs on this computer. */
const runsHere = useSettingsStore.getInitialState();
const ALL_OFFERS: GpuOffers = { transcription: true, intelligence: 'cleanup' };
const banner: Parameters<typeof useGpuBannerAvailability>[0] = {
  eligible: ALL_OFFERS,
  dismissed: false,
  settingsOpen: false,
  platform: 'linux',
};
/**
 * Moving time by nothing lets waiting promises settle inside `act` without reaching the next poll,
 * which is at least a second away.
 */
const settle = () => act(() => vi.advanceTimersByTimeAsync(0));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// The third row is the subtle one: the card runs CUDA, but only the Vulkan pack is on the disk, so
// `findWhisperPack` picks that one rather than ask for a second download. In the last row it finds
// no pack, and the hook keeps its initial null and false.
test.each<[machine: Machine, backend: string | null, isInstalled: boolean, isOffered: boolean]>([
  [{ cudaSupported: true }, 'cuda', false, true],
  [{ cudaSupported: true, cudaPack: true, vulkanPack: true }, 'cuda', true, false],
  [{ cudaSupported: true, vulkanPack: true }, 'vulkan', true, false],
  [{}, 'vulkan', false, true],
  [{ vulkanGpu: false }, null, false, false],
])('on a machine with %j the pack is %s, installed: %s, offered: %s', async (machine, ...expected) => {
  startService(machine);
  const controls = renderHook(() => useWhisperGpu(true));
  // Both hooks go through `findWhisperPack`, so each row also checks that controls and banner
  // agree about the same machine.
  const offers = renderHook(() => useGpuBannerAvailability(banner));
  await settle();
  const { gpuBackend, gpuDownloaded } = controls.result.current;
  expect([gpuBackend, gpuDownloaded, offers.result.current.transcription]).toEqual(expected);
});

test('nothing is asked on macOS, nor before a whisper model is in play', async () => {
  const service = startService({});
  // Rendered before the platform is changed, so that here the inactive flag alone has to keep the
  // hook silent.
  renderHook(() => useWhisperGpu(false));
  vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel');
  renderHook(() => useWhisperGpu(true));
  // This hook takes the platform as a property, so the changed navigator does not reach it.
  renderHook(() => useGpuBannerAvailability({ ...banner, platform: 'darwin' }));
  await settle();
  expect(service.calls).toEqual([]);
});

describe('a downloaded pack', () => {
  // Read anew at each status question, so a test can change the server's answer after the
  // download.
  let usesGpu: boolean;
  // Brings the hook to the point right after a finished download, with a server that does not use
  // the card yet. `willRestart` decides whether the hook starts to wait for activation.
  async function download(willRestart: boolean) {
    usesGpu = false;
    const service = startService(
      {},
      {
        downloadVulkanWhisperBinary: () => {
          service.push('onVulkanWhisperDownloadProgress', {
            downloadedBytes: 5,
            totalBytes: 10,
            percentage: 50,
          });
          return { success: true, willRestart };
        },
        whisperGpuRetry: () => ({ success: true, willRestart: true }),
        // The cast allows an answer with just the one field that the hook reads.
        whisperServerStatus: () => ({ gpuAccelerated: usesGpu }) as never,
      },
    );
    const { result } = renderHook(() => useWhisperGpu(true));
    // The first look at the machine has to be over before the download starts. Its answer says
    // that no pack is installed, and arriving later it would overwrite `gpuDownloaded`.
    await settle();
    await act(() => result.current.handleGpuDownload());
    const asked = () => service.calls.filter(([member]) => member === 'whisperServerStatus').length;
    return { service, result, asked };
  }

  test('is being activated until the server says that it uses it', async () => {
    const { result, asked } = await download(true);
    expect(result.current).toMatchObject({
      gpuDownloading: false,
      gpuDownloaded: true,
      gpuActivating: true,
      gpuActive: false,
    });
    // The poll that starts with the download has already been answered with false by now, so only
    // a further question can end the activation.
    const before = asked();
    usesGpu = true;
    // One second is the pace during activation. At the usual five seconds no question would fall
    // into this step.
    await act(() => vi.advanceTimersByTimeAsync(1000));
    // Not an exact number: the end of the activation restarts the poll at its slower pace, and a
    // restarted poll asks at once.
    expect(asked()).toBeGreaterThan(before);
    expect(result.current).toMatchObject({ gpuActivating: false, gpuActive: true });
  });

  test('without a loaded model waits for the next dictation', async () => {
    const { result } = await download(false);
    expect(result.current).toMatchObject({ gpuDownloaded: true, gpuActivating: false });
  });

  test('that cannot be used is given up, and tried again when the user wants', async () => {
    const { service, result } = await download(true);
    // The handler sets the state directly, without asking the service, so a synchronous `act` is
    // enough.
    act(() => service.push('onGpuFallbackNotification'));
    expect(result.current).toMatchObject({ gpuFailed: true, gpuActivating: false, gpuActive: false });
    // The server still denies using the card, so the activation that the retry starts stays
    // visible for the assertion.
    await act(() => result.current.handleGpuRetry());
    expect(result.current).toMatchObject({ gpuFailed: false, gpuActivating: true });
  });

  // The server denies using the card throughout, so only the limit of 150 seconds can end the
  // wait: 149,000 ms is still inside it, and 1,000 ms more reaches it.
  test('counts as activated no longer than a first start can take', async () => {
    const { result } = await download(true);
    await act(() => vi.advanceTimersByTimeAsync(149_000));
    expect(result.current.gpuActivating).toBe(true);
    await act(() => vi.advanceTimersByTimeAsync(1000));
    expect(result.current.gpuActivating).toBe(false);
  });
});

// Initially both language jobs run here and cleanup takes precedence. The second row sends cleanup
// to a provider, which leaves the agent, and its `nvidia` family runs locally but is not whisper.
// In the third, both language jobs are switched off, so null remains.
test.each<[Partial<SettingsFields>, transcription: boolean, intelligence: string | null]>([
  [{}, true, 'cleanup'],
  [{ localTranscriptionProvider: 'nvidia', cleanupMode: 'providers' }, false, 'dictationAgent'],
  [{ transcriptionMode: 'providers', useCleanupModel: false, useDictationAgent: false }, false, null],
])('with %j packs are of use to transcription: %s, and to %s', (change, transcription, intelligence) => {
  expect(eligibleGpuOffers({ ...runsHere, ...change })).toEqual({ transcription, intelligence });
});

test('an offer that the settings have ruled out does not come back with a late answer', async () => {
  // One promise for all questions: it is answered after 500 ms of fake time, and whoever asks
  // later gets the answer without delay.
  const late = new Promise<never>((resolve) => setTimeout(resolve, 500, { available: true }));
  startService({}, { detectVulkanGpu: () => late });
  const { result, rerender } = renderHook(useGpuBannerAvailability, { initialProps: banner });
  // The new record makes the effect run again, which marks the first question as outdated while it
  // is still open.
  rerender({ ...banner, eligible: NO_GPU_OFFERS });
  // Goes past the 500 ms, so the outdated answer has arrived and could have done its harm.
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(result.current).toEqual({ transcription: false, intelligence: null });

  // The same answer counts for a new question, which shows that the earlier one was dropped for
  // its age and that the hook still accepts offers.
  rerender({ ...banner, eligible: { ...ALL_OFFERS } });
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(result.current).toEqual({ transcription: true, intelligence: 'cleanup' });
});
