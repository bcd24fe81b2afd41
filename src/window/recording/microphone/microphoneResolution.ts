/** Which input a lookup has chosen, and how. */
export interface MicrophoneResolution {
  mode: string;
  status: string;
  device: Pick<MediaDeviceInfo, 'deviceId' | 'label'> | null;
}

export type ResolveMicrophone = (options: {
  forceSystemDefault: boolean;
  refreshSystemDefault: boolean;
}) => Promise<MicrophoneResolution>;

/** Leaves the choice to the platform. */
export const platformDefaultMicrophone: ResolveMicrophone = async () => ({
  mode: 'system',
  status: 'unavailable',
  device: null,
});

/** The entry "default" may stand for another device tomorrow. */
export const isCacheableMicrophoneResolution = ({ device }: MicrophoneResolution): boolean =>
  !!device?.deviceId && device.deviceId !== 'default';

/**
 * A pinned device id went stale: the runtime changed its ids, or the device was unplugged. The id is the
 * only exact constraint of a capture, so a failure that names no constraint means it too.
 */
export function isStaleDeviceError(error: unknown): boolean {
  if (!(error instanceof Error) || error.name !== 'OverconstrainedError') return false;
  const constraint = 'constraint' in error ? error.constraint : '';
  return !constraint || constraint === 'deviceId';
}
