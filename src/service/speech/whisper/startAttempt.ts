import { parseVulkanDevices, resolveVulkanDeviceIndex, resolveVulkanPinAction } from './vulkanDevices.ts';
import { backendOf, type WhisperStartOptions } from './whisperServerArgs.ts';
import type { ThreadResolution } from './whisperThreads.ts';

/** One way of starting the server. A start goes on to another when this one fails or picked the wrong device. */
export interface StartAttempt {
  options: WhisperStartOptions;
  threads: ThreadResolution;
  devicesChecked: boolean;
}

export const onProcessor = (options: WhisperStartOptions): WhisperStartOptions => ({
  ...options,
  useCuda: false,
  useVulkan: false,
});

/** Null when none applies, -1 when none was chosen explicitly. */
export const appliedDevice = (options: WhisperStartOptions): number | null =>
  backendOf(options) === 'vulkan' ? resolveVulkanDeviceIndex(options.vulkanDeviceIndex, process.env) : null;

/**
 * What to try after a failed attempt; null when nothing is left. A graphics server can lack kernels, run out of
 * memory or hang, and a processor server can refuse the number of threads that was chosen for it.
 */
export function fallbackAttempt(attempt: StartAttempt): StartAttempt | null {
  const { options, threads } = attempt;
  if (backendOf(options)) return { ...attempt, options: onProcessor(options) };
  const isAutomatic = threads.source === 'auto' || threads.source === 'invalid-env-auto';
  return isAutomatic ? { ...attempt, threads: { ...threads, threads: null, source: 'auto-fallback' } } : null;
}

/** What to try when a server runs on the wrong device, by what it printed about them; null when it may stay. */
export function betterDeviceAttempt(attempt: StartAttempt, startupOutput: string): StartAttempt | null {
  if (attempt.devicesChecked || backendOf(attempt.options) !== 'vulkan') return null;
  const pin = resolveVulkanPinAction(parseVulkanDevices(startupOutput), appliedDevice(attempt.options));
  if (pin.action === 'none') return null;
  const vulkanDeviceIndex = pin.action === 'pin' ? pin.index : -1;
  return { ...attempt, options: { ...attempt.options, vulkanDeviceIndex }, devicesChecked: true };
}
