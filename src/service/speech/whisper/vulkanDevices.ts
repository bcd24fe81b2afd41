import type { Environment } from '../../../shared/brand.ts';
export interface VulkanDevice {
  /** The number that the server itself prints and takes, which is not that of the driver. */
  index: number;
  name: string;
  driver: string;
  /** 1 for an integrated device that works in the machine's own memory. */
  uma: 0 | 1;
}

export type VulkanPinAction = { action: 'pin'; index: number } | { action: 'clear' } | { action: 'none' };

const DEVICE_LINE = /^ggml_vulkan: (\d+) = (.*?) \((.*?)\) \| uma: ([01]) \|/gm;

/** Reads the devices that a server lists while it starts. */
export const parseVulkanDevices = (output: string): VulkanDevice[] =>
  [...output.matchAll(DEVICE_LINE)].map(([, index, name = '', driver = '', uma]) => ({
    index: Number(index),
    name,
    driver,
    uma: uma === '1' ? 1 : 0,
  }));

/** The server takes the first device by itself. It is moved when that is an integrated one and a better one exists. */
export function resolveVulkanPinAction(
  devices: readonly VulkanDevice[],
  appliedIndex: number | null,
): VulkanPinAction {
  if (appliedIndex !== null) {
    // The hardware changed: with a pin that names nothing the server would stay on the processor for good.
    return devices.length > 0 && appliedIndex >= devices.length ? { action: 'clear' } : { action: 'none' };
  }
  const discrete = devices.find(({ uma }) => uma === 0);
  return devices[0]?.uma === 1 && discrete ? { action: 'pin', index: discrete.index } : { action: 'none' };
}

/** An explicit choice wins, also -1 for no device, so that a stale stored one cannot come back. */
export function resolveVulkanDeviceIndex(chosen: number | undefined, env: Environment): number | null {
  if (Number.isInteger(chosen)) return chosen as number;
  const stored = Number.parseInt(env.WHISPER_VULKAN_DEVICE ?? '', 10);
  return stored >= 0 ? stored : null;
}
