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
  forceDefaultMic?: boolean;
  refreshSystemDefault?: boolean;
}

interface InputDeviceNeeds {
  resolveMicrophone: ResolveMicrophone;
  logger: Logger;
}

/** Knows which input the next recording opens, so that a press does not wait for a lookup. */
export class InputDevice {
  readonly #needs: InputDeviceNeeds;
  #cachedMicDeviceId: string | null = null;
  #rejectedMicDeviceId: string | null = null;

  constructor(needs: InputDeviceNeeds) {
    this.#needs = needs;
  }

  get hasRejected(): boolean {
    return this.#rejectedMicDeviceId !== null;
  }

  async getAudioConstraints({
    forceDefaultMic = false,
    refreshSystemDefault = false,
  }: DeviceLookup = {}): Promise<CaptureConstraints> {
    const deviceId =
      this.#cachedMicDeviceId && !forceDefaultMic && !refreshSystemDefault
        ? this.#cachedMicDeviceId
        : await this.#lookUp({ forceDefaultMic, refreshSystemDefault });
    return { audio: { ...PLAIN_CAPTURE, ...(deviceId && { deviceId: { exact: deviceId } }) } };
  }

  async cacheMicrophoneDeviceId(): Promise<void> {
    if (!this.#cachedMicDeviceId) await this.#lookUp({});
  }

  forgetCached(): void {
    this.#cachedMicDeviceId = null;
  }

  /** A device that delivers nothing is not pinned again until the devices or the choice change. */
  reject(deviceId: string): void {
    this.#rejectedMicDeviceId = deviceId;
    if (this.#cachedMicDeviceId === deviceId) this.#cachedMicDeviceId = null;
  }

  forgetAll(): void {
    this.#cachedMicDeviceId = null;
    this.#rejectedMicDeviceId = null;
  }

  /** Null leaves the choice to the platform. */
  async #lookUp({
    forceDefaultMic = false,
    refreshSystemDefault = false,
  }: DeviceLookup): Promise<string | null> {
    const { logger, resolveMicrophone } = this.#needs;
    try {
      const resolution = await resolveMicrophone({
        forceSystemDefault: forceDefaultMic,
        refreshSystemDefault: forceDefaultMic || refreshSystemDefault,
      });
      const { mode, status, device } = resolution;
      const deviceId = device?.deviceId;
      if (!deviceId || deviceId === this.#rejectedMicDeviceId) {
        const message = 'Microphone selection could not be pinned; using browser fallback';
        logger.debug(message, { mode, status }, 'audio');
        return null;
      }
      if (isCacheableMicrophoneResolution(resolution)) this.#cachedMicDeviceId = deviceId;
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
