import type { VulkanGpuResult } from '../../../shared/bridge/localSpeechRecords.ts';
import type { GraphicsAdapter } from '../../../shell/index.ts';

/** By the number that each maker has on the PCI bus. */
const VULKAN_VENDORS: Readonly<Record<number, string>> = {
  4318: 'NVIDIA',
  4098: 'AMD',
  32902: 'Intel',
};

/** A card counts by its maker: no driver is loaded for the answer. */
export function findVulkanGpu(adapters: readonly GraphicsAdapter[]): VulkanGpuResult {
  const adapter = adapters.find(({ active }) => active) ?? adapters[0];
  const vendor = adapter && VULKAN_VENDORS[adapter.vendorId];
  if (!vendor) return { available: false };
  // The browser's renderer names maker, card and graphics interface in parentheses.
  const card = /ANGLE\s*\([^,]*,([^,)]+)/.exec(adapter.name)?.[1]?.trim();
  return { available: true, deviceName: card ?? vendor };
}
