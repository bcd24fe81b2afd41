import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import type { CaptureConstraints } from '../types.ts';
import { type InputDevice, pinnedDeviceId } from './inputDevice.ts';
import { stopTracks } from './mediaTracks.ts';
import { isStaleDeviceError } from './microphoneSelection.ts';
import type { MicStreamHold } from './micStreamHold.ts';
import { reacquireIfDead } from './reacquireIfDead.ts';

/** Drivers go cold again after a while without use. */
const MIC_WARM_TTL_MS = 5000;
/** A cold open can take 10 to 15 seconds, and the late success of a slow machine still warms its driver. */
const WARMUP_ACQUIRE_TIMEOUT_MS = 15_000;

interface CaptureStream {
  stream: MediaStream;
  constraints: CaptureConstraints;
}

interface CaptureStreamsNeeds {
  platform: Pick<AudioPlatform, 'mediaDevices'>;
  device: InputDevice;
  hold: MicStreamHold;
  logger: Logger;
}

function micUnusableError(): Error {
  const error = new Error('No microphone is delivering audio');
  error.name = 'MicUnusableError';
  return error;
}

/** Opens microphones that really deliver audio, and knows how lately one was open. */
export class CaptureStreams {
  readonly #needs: CaptureStreamsNeeds;
  #micWarmedAt = -Infinity;

  constructor(needs: CaptureStreamsNeeds) {
    this.#needs = needs;
  }

  /** A clone of the held microphone, or a newly opened one, which is asked for before this returns. */
  async acquireCaptureStream(constraints: CaptureConstraints, signal: AbortSignal): Promise<CaptureStream> {
    const { device, logger } = this.#needs;
    try {
      return await this.#acquireWith(constraints, signal);
    } catch (error) {
      if (signal.aborted || !isStaleDeviceError(error)) throw error;
      logger.warn('Pinned microphone unavailable, retrying on default mic', {}, 'audio');
      device.forgetCached();
      return this.#acquireWith(await device.getAudioConstraints({ forceDefaultMic: true }), signal);
    }
  }

  async #acquireWith(constraints: CaptureConstraints, signal: AbortSignal): Promise<CaptureStream> {
    const { hold } = this.#needs;
    const key = JSON.stringify(constraints.audio);
    const clone = hold.acquireClone(key);
    if (clone) {
      this.#stampMicWarm();
      return { stream: clone, constraints };
    }
    signal.throwIfAborted();
    const stream = await this.#acquireHealthyMicStream(await this.open(constraints), constraints);
    this.#stampMicWarm();
    return { stream: hold.adoptAndClone(stream, key), constraints };
  }

  open(constraints: CaptureConstraints): Promise<MediaStream> {
    return this.#needs.platform.mediaDevices.getUserMedia(constraints);
  }

  /** The driver was open until now, so the next open counts as warm. */
  release(stream: MediaStream): void {
    stopTracks(stream);
    this.#stampMicWarm();
    this.#needs.hold.touch();
  }

  forgetWarmth(): void {
    this.#micWarmedAt = -Infinity;
  }

  isMicWarm(): boolean {
    return performance.now() - this.#micWarmedAt < MIC_WARM_TTL_MS;
  }

  /** Opens and closes the microphone once, so that a recording which was not prepared opens it fast. */
  async warmMicDriverIfCold(scope: string): Promise<void> {
    const { device, hold, logger } = this.#needs;
    if (hold.active) this.#stampMicWarm();
    if (this.isMicWarm()) return;
    const warming = device.getAudioConstraints().then(async (constraints) => {
      stopTracks(await this.open(constraints));
      this.#stampMicWarm();
      return 'warm' as const;
    });
    const outcome = await answerWithin(warming, WARMUP_ACQUIRE_TIMEOUT_MS, 'mic warmup timed out').catch(
      String,
    );
    if (outcome === 'warm') logger.debug('Microphone driver pre-warmed', {}, scope);
    else logger.debug('Mic driver warmup failed (non-critical)', { error: outcome }, scope);
  }

  #stampMicWarm(): void {
    this.#micWarmedAt = performance.now();
  }

  async #acquireHealthyMicStream(stream: MediaStream, constraints: CaptureConstraints): Promise<MediaStream> {
    const { device, logger } = this.#needs;
    const pinned = pinnedDeviceId(constraints);
    return reacquireIfDead(stream, {
      open: (anew) => this.open(anew),
      getFreshConstraints() {
        device.forgetCached();
        return device.getAudioConstraints();
      },
      // Also without a pinned device, when one was rejected before: the default one may be silent too.
      fallback:
        pinned || device.hasRejected
          ? {
              getConstraints: () => device.getAudioConstraints({ forceDefaultMic: true }),
              onDeviceRejected: () => pinned && device.reject(pinned),
              onFallbackUnusable(silent) {
                stopTracks(silent);
                throw micUnusableError();
              },
            }
          : undefined,
      logger,
    });
  }
}
