import type { Logger } from '../../../shared/logger.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import { SegmentRecorder } from '../audio/segmentRecorder.ts';
import type { LocalEngineAudio } from '../capture/localEngineAudio.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings, SettingsSource } from '../recordingSettings.ts';
import type { PreparedCapture } from '../types.ts';
import { CaptureStreams } from './captureStreams.ts';
import { InputDevice } from './inputDevice.ts';
import { MicStreamHold } from './micStreamHold.ts';
import type { ResolveMicrophone } from './preferredMicrophone.ts';
import { discardPreRoll, PreparedMicCapture } from './preparedMicCapture.ts';

interface MicrophoneAccessNeeds {
  platform: AudioPlatform;
  settings: SettingsSource;
  bridge: Pick<RecordingBridge, 'micWarmHoldChanged' | 'isScreenReaderOn' | 'getSystemDefaultMicrophone'>;
  logger: Logger;
  resolveMicrophone: ResolveMicrophone;
  isCapturing: () => boolean;
  /** A streamed dictation needs the open microphone alone. */
  willStream: () => boolean;
  localEngineAudio: Pick<LocalEngineAudio, 'startPcmTap' | 'createLivePreview'>;
}

const micDeviceKey = (settings: RecordingSettings): string =>
  `${settings.microphoneSelectionMode}|${settings.selectedMicDeviceId}`;

/** Opens the microphone before it is needed, once for each dictation, and keeps it as long as the user wants. */
export class MicrophoneAccess {
  readonly device: InputDevice;
  readonly streams: CaptureStreams;
  readonly #needs: MicrophoneAccessNeeds;
  readonly #prepared: PreparedMicCapture;
  readonly #hold: MicStreamHold;
  readonly #stopFollowing: () => void;
  #micDeviceKey: string;
  #micHoldSeconds: number;
  /** Starts that open the microphone themselves. One that was given up still owns it until it has opened. */
  #openingStarts = 0;
  #micOpenReported = false;
  /** Since the user has allowed the microphone. */
  #followsScreenReader = false;

  constructor(needs: MicrophoneAccessNeeds) {
    const { platform, settings, logger, resolveMicrophone } = needs;
    this.#needs = needs;
    this.#prepared = new PreparedMicCapture({
      dispose: (capture) => this.disposePreparedCapture(capture),
      onActiveChange: () => this.#syncMicOpenGate(),
    });
    this.#micDeviceKey = micDeviceKey(settings.get());
    this.#micHoldSeconds = settings.get().micWarmHoldSeconds;
    this.#hold = new MicStreamHold({
      holdSeconds: this.#micHoldSeconds,
      isBusy: () => needs.isCapturing() || this.#prepared.active,
      onHoldChange: () => this.#syncMicOpenGate(),
      createStream: platform.createStream,
    });
    this.device = new InputDevice({ resolveMicrophone, logger });
    this.streams = new CaptureStreams({ platform, device: this.device, hold: this.#hold, logger });
    this.#stopFollowing = settings.subscribe((changed) => this.#followSettings(changed));
    platform.mediaDevices.addEventListener('devicechange', this.#onDeviceChange);
  }

  /**
   * The browser has a screen reader say that a page begins to use the microphone, right into the dictation. So it stays
   * open as long as one is on.
   */
  async followScreenReader(): Promise<void> {
    this.#followsScreenReader = true;
    const isOn = (await this.#needs.bridge.isScreenReaderOn().catch(() => false)) === true;
    this.#hold.setHoldSeconds(isOn ? Number.POSITIVE_INFINITY : this.#micHoldSeconds);
    if (!isOn || this.#hold.active) return;
    const { signal } = new AbortController();
    const constraints = await this.device.getAudioConstraints();
    await this.streams.acquireCaptureStream(constraints, signal).then(
      ({ stream }) => this.streams.release(stream),
      () => undefined, // the first dictation meets the same failure and reports it
    );
  }

  /** Never fails: the start that follows opens the microphone again and reports what is wrong. */
  async prepareMicCapture(): Promise<PreparedCapture | null> {
    const { logger } = this.#needs;
    try {
      const capture = await this.#prepared.prepare((signal) => this.#open(signal));
      if (capture) {
        logger.debug('Microphone capture prepared', { preRoll: capture.recorder !== null }, 'audio');
      }
      return capture;
    } catch (error) {
      logger.debug('Mic capture preparation failed (non-critical)', { error: String(error) }, 'audio');
      return null;
    }
  }

  cancelPreparedMicCapture(): void {
    this.#prepared.cancel();
  }

  /** The microphone for a recording that begins now. One that opens after the signal is closed again. */
  async take(signal: AbortSignal): Promise<PreparedCapture> {
    const capture = await this.#takePreparedOrOpen(signal);
    if (signal.aborted) this.disposePreparedCapture(capture);
    signal.throwIfAborted();
    return capture;
  }

  disposePreparedCapture(capture: PreparedCapture): void {
    discardPreRoll(capture);
    capture.livePreview?.close();
    this.streams.release(capture.stream);
  }

  close(): void {
    this.#stopFollowing();
    this.#needs.platform.mediaDevices.removeEventListener('devicechange', this.#onDeviceChange);
    this.#prepared.cancel();
    // Also what still opens is not held any more
    this.#hold.setHoldSeconds(0);
  }

  async #takePreparedOrOpen(signal: AbortSignal): Promise<PreparedCapture> {
    const prepared = await this.#prepared.take();
    const hasDied = prepared?.stream.getAudioTracks()[0]?.readyState === 'ended';
    if (prepared && !hasDied) return prepared;
    if (prepared) this.disposePreparedCapture(prepared);
    this.#openingStarts += 1;
    this.#syncMicOpenGate();
    try {
      return await this.#open(signal);
    } finally {
      this.#openingStarts -= 1;
      this.#syncMicOpenGate();
    }
  }

  async #open(signal: AbortSignal): Promise<PreparedCapture> {
    signal.throwIfAborted();
    const { localEngineAudio } = this.#needs;
    const willStream = this.#needs.willStream();
    const constraints = await this.device.getAudioConstraints();
    const opening = this.streams.acquireCaptureStream(constraints, signal);
    // Built while the device opens, so that both are ready for its first sound.
    const pcmTap = willStream ? null : localEngineAudio.startPcmTap();
    const livePreview = willStream ? null : localEngineAudio.createLivePreview();
    try {
      const capture: PreparedCapture = {
        ...(await opening),
        recorder: null,
        pcmTap,
        livePreview,
        startedAt: Date.now(),
      };
      if (!willStream) this.#startPreRollRecorder(capture);
      return capture;
    } catch (error) {
      pcmTap?.close();
      livePreview?.close();
      throw error;
    }
  }

  #startPreRollRecorder(capture: PreparedCapture): void {
    const { platform, logger } = this.#needs;
    try {
      capture.recorder = new SegmentRecorder(platform.createRecorder(capture.stream));
      capture.pcmTap?.attach(capture.stream);
      capture.livePreview?.attach(capture.stream);
    } catch (error) {
      logger.debug('Pre-roll recorder unavailable', { error: String(error) }, 'audio');
      discardPreRoll(capture);
      capture.livePreview?.close();
      capture.livePreview = null;
    }
  }

  #followSettings(settings: RecordingSettings): void {
    if (settings.micWarmHoldSeconds !== this.#micHoldSeconds) {
      this.#micHoldSeconds = settings.micWarmHoldSeconds;
      this.#hold.setHoldSeconds(this.#micHoldSeconds);
    }
    const selection = micDeviceKey(settings);
    if (selection === this.#micDeviceKey) return;
    this.#micDeviceKey = selection;
    this.#forgetMicrophone();
  }

  /** A device id kept across such a change could name an input that now yields only silence. */
  readonly #onDeviceChange = (): void => {
    this.#forgetMicrophone();
    this.#needs.bridge.getSystemDefaultMicrophone({ refresh: true }).catch(() => undefined);
  };

  #forgetMicrophone(): void {
    this.device.forgetAll();
    this.#prepared.cancel();
    this.#hold.drop();
    this.streams.forgetWarmth();
    if (this.#followsScreenReader) void this.followScreenReader();
  }

  /** Tells the service whether this window holds the microphone, so that it is not taken for a meeting's. */
  #syncMicOpenGate(): void {
    const open = this.#hold.active || this.#prepared.active || this.#openingStarts > 0;
    if (open === this.#micOpenReported) return;
    this.#micOpenReported = open;
    this.#needs.bridge.micWarmHoldChanged(open);
  }
}
