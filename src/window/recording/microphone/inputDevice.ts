import type { Logger } from '../../../shared/logger.ts';
import type { CaptureConstraints } from '../types.ts';
import { isCacheableMicrophoneResolution } from './microphoneSelection.ts';
import type { ResolveMicrophone } from './preferredMicrophone.ts';

/**
 * No processing by the platform: gain control moves the system's microphone volume, and the rest delays
 * and distorts speech. Two channels, because mono recordings broke silence detection with PipeWire.
 */
const PLAIN_CAPTURE = {
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  channelCount: 2,
} as const satisfies MediaTrackConstraints;

interface DeviceLookup {
  forceDefault?: boolean;
  refreshDefault?: boolean;
}

interface InputDeviceNeeds {
  resolveMicrophone: ResolveMicrophone;
  logger: Logger;
}

/** Knows which input the next recording opens, so that a press does not wait for a lookup. */
export class InputDevice {
  readonly #needs: InputDeviceNeeds;
  #cachedId: string | null = null;
  #rejectedId: string | null = null;

  constructor(needs: InputDeviceNeeds) {
    this.#needs = needs;
  }

  get hasRejected(): boolean {
    return this.#rejectedId !== null;
  }

  async getConstraints({
    forceDefault = false,
    refreshDefault = false,
  }: DeviceLookup = {}): Promise<CaptureConstraints> {
    const deviceId =
      this.#cachedId && !forceDefault && !refreshDefault
        ? this.#cachedId
        : await this.#lookUp({ forceDefault, refreshDefault });
    return { audio: { ...PLAIN_CAPTURE, ...(deviceId && { deviceId: { exact: deviceId } }) } };
  }

  async cache(): Promise<void> {
    if (!this.#cachedId) await this.#lookUp({});
  }

  forgetCached(): void {
    this.#cachedId = null;
  }

  /** A device that delivers nothing is not pinned again until the devices or the choice change. */
  reject(deviceId: string): void {
    this.#rejectedId = deviceId;
    if (this.#cachedId === deviceId) this.#cachedId = null;
  }

  forgetAll(): void {
    this.#cachedId = null;
    this.#rejectedId = null;
  }

  /** Null leaves the choice to the platform. */
  async #lookUp({ forceDefault = false, refreshDefault = false }: DeviceLookup): Promise<string | null> {
    const { logger, resolveMicrophone } = this.#needs;
    try {
      const resolution = await resolveMicrophone({
        forceSystemDefault: forceDefault,
        refreshSystemDefault: forceDefault || refreshDefault,
      });
      const { mode, status, device } = resolution;
      const deviceId = device?.deviceId;
      if (!deviceId || deviceId === this.#rejectedId) {
        const message = 'Microphone selection could not be pinned; using browser fallback';
        logger.debug(message, { mode, status }, 'audio');
        return null;
      }
      if (isCacheableMicrophoneResolution(resolution)) this.#cachedId = deviceId;
      logger.debug('Resolved microphone input', { mode, status, label: device.label }, 'audio');
      return deviceId;
    } catch (error) {
      const message = 'Failed to resolve microphone selection; using browser fallback';
      logger.debug(message, { error: String(error) }, 'audio');
      return null;
    }
  }
}

export function pinnedDeviceId({ audio }: CaptureConstraints): string | null {
  const { deviceId } = audio;
  return typeof deviceId === 'object' && 'exact' in deviceId && typeof deviceId.exact === 'string'
    ? deviceId.exact
    : null;
}
