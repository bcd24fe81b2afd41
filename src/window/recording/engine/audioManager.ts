import { unlessAborted } from '../../../shared/async/unlessAborted.ts';
import type { Logger } from '../../../shared/logger.ts';
import { firstPaint } from '../../firstPaint.ts';
import { type AudioPlatform, browserAudio, wakeAudioEngine } from '../audio/audioPlatform.ts';
import { PcmWorklet } from '../audio/pcmWorklet.ts';
import { BatchRecorder } from '../batch/batchRecorder.ts';
import { RecordingHandover } from '../batch/recordingHandover.ts';
import { LocalEngineAudio } from '../capture/localEngineAudio.ts';
import { describeRecordingStartError } from '../capture/recordingStartError.ts';
import {
  ActiveMicRecoveryController,
  type MicRecoveryReason,
} from '../microphone/activeMicRecoveryController.ts';
import { describeMicrophone } from '../microphone/mediaTracks.ts';
import { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import type { ResolveMicrophone } from '../microphone/preferredMicrophone.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings, SettingsSource } from '../recordingSettings.ts';
import type { AudioManagerState, DictationTranscriptionResult, PreparedCapture } from '../types.ts';
import { createEngineCore, type EngineCoreNeeds } from './createEngineCore.ts';
import { Dictation, type DictationKind } from './dictation.ts';
import { type AudioManagerCallbacks, changeState } from './engineState.ts';
import type {
  DictationPasteOptions,
  EngineCore,
  HistoryPart,
  RunningRecording,
  StreamingPart,
  StreamingSurroundings,
  TranscriptionPart,
} from './parts.ts';

interface AudioManagerNeeds extends Omit<EngineCoreNeeds, 'getSettings'> {
  settings: SettingsSource;
  bridge: RecordingBridge;
  logger: Logger;
  resolveMicrophone: ResolveMicrophone;
  followsSystemDefaultMic: (settings: RecordingSettings) => boolean;
  createHistory: (core: EngineCore) => HistoryPart;
  createTranscription: (core: EngineCore, history: HistoryPart) => TranscriptionPart;
  createStreaming: (surroundings: StreamingSurroundings) => StreamingPart;
  platform?: AudioPlatform;
}

/** A recording that the user has cancelled. It is to be set aside or discarded. */
export interface CancelledRecording {
  /** The history has it from now on. */
  setAside(): void;
  /** He wants one after all that was set aside. */
  transcribe(): void;
  discard(): void;
}

/**
 * The pill's one recording engine: from an open microphone to a finished text. It records one dictation at a time. Its
 * text is made when those before it are done, and the next one can be spoken meanwhile.
 */
export class AudioManager {
  readonly #needs: AudioManagerNeeds;
  readonly #platform: AudioPlatform;
  readonly #core: EngineCore;
  readonly #worklet = new PcmWorklet();
  readonly #microphone: MicrophoneAccess;
  readonly #micRecovery: ActiveMicRecoveryController;
  readonly #batch: BatchRecorder;
  readonly #streaming: StreamingPart;
  readonly #history: HistoryPart;
  readonly #transcription: TranscriptionPart;
  /** Has the microphone, or waits for it, which can take a cold driver many seconds. */
  #dictation: Dictation | null = null;
  #recording: RunningRecording | null = null;

  constructor(needs: AudioManagerNeeds) {
    const { settings, bridge, logger, platform = browserAudio } = needs;
    const getSettings = () => settings.get();
    this.#needs = needs;
    this.#platform = platform;
    this.#core = createEngineCore({ ...needs, getSettings });
    const { state } = this.#core;
    this.#history = needs.createHistory(this.#core);
    this.#transcription = needs.createTranscription(this.#core, this.#history);
    const parts = {
      core: this.#core,
      history: this.#history,
      transcription: this.#transcription,
      platform,
      bridge,
      getSettings,
      logger,
    };
    this.#microphone = new MicrophoneAccess({
      platform,
      settings,
      bridge,
      logger,
      resolveMicrophone: needs.resolveMicrophone,
      isCapturing: () => state.isRecording,
      willStream: () => this.#streaming.shouldUseStreaming(),
      localEngineAudio: new LocalEngineAudio({ ...parts, worklet: this.#worklet }),
    });
    this.#micRecovery = new ActiveMicRecoveryController({
      mediaDevices: platform.mediaDevices,
      acquire: (reason) => this.#acquireReplacement(reason),
      onRecovered: (replacement) => this.#replaceActiveMic(replacement),
      onStatusChange: (micCaptureStatus) => changeState(state, { micCaptureStatus }),
    });
    this.#batch = new BatchRecorder({
      ...parts,
      microphone: this.#microphone,
      onRecorderLost: (dictation) => this.#outliveRecorder(dictation),
      handover: new RecordingHandover(parts),
    });
    this.#streaming = needs.createStreaming({
      ...parts,
      worklet: this.#worklet,
      microphone: this.#microphone,
      stopRecording: (dictation) => this.#isRecorded(dictation) && this.stopRecording(),
      isRecorded: (dictation) => this.#isRecorded(dictation),
    });
  }

  /** Replaces all callbacks; one that is not given is not called. */
  setCallbacks(callbacks: AudioManagerCallbacks): void {
    this.#core.state.callbacks = callbacks;
  }

  getState(): AudioManagerState {
    const { isRecording, isProcessing, isObeying, micCaptureStatus } = this.#core.state;
    return { isRecording, isProcessing, isObeying, micCaptureStatus };
  }

  // The microphone.

  /** Does ahead of the first press what only that one would wait for, and after the window's first picture. */
  async cacheMicrophoneDeviceId(): Promise<void> {
    const awake = firstPaint().then(() => wakeAudioEngine(this.#platform));
    await Promise.all([this.#microphone.device.cacheMicrophoneDeviceId(), awake]);
  }
  followScreenReader(): Promise<void> {
    return this.#microphone.followScreenReader();
  }
  /** Null when refused or failed. A start that waits for the device must not see it opened a second time. */
  async prepareMicCapture(): Promise<PreparedCapture | null> {
    if (this.#core.state.isClosed || this.#dictation) return null;
    return this.#microphone.prepareMicCapture();
  }
  cancelPreparedMicCapture(): void {
    this.#microphone.cancelPreparedMicCapture();
  }
  getRecordingAudioLevel(): number | null {
    return this.#recording?.getLevel() ?? null;
  }

  // A dictation.

  createDictation(kind: DictationKind = {}): Dictation {
    const { bridge, logger, settings } = this.#needs;
    return new Dictation(kind, { bridge, logger, getSettings: () => settings.get() });
  }

  /** Asks for the microphone before anything else. Answers whether it records; a failure has then been reported. */
  async startRecording(dictation: Dictation): Promise<boolean> {
    const { state } = this.#core;
    if (this.#dictation || state.isClosed) return false;
    this.#dictation = dictation;
    state.isStartInProgress = true;
    const requestedAt = performance.now();
    const isStreamed = this.#streaming.shouldUseStreaming();
    const opening = (isStreamed ? this.#streaming : this.#batch).open(dictation);
    if (!isStreamed) this.#transcription.warmUp();
    this.#core.reasoning.warmUp();
    try {
      this.#begin(await unlessAborted(opening, dictation.signal), requestedAt);
      return true;
    } catch (error) {
      if (!dictation.isCancelled) this.#failToStart(dictation, error);
      return false;
    }
  }

  /** The microphone closes at once; the text is made when it is its turn. */
  stopRecording(): boolean {
    const [dictation, recording] = [this.#dictation, this.#recording];
    if (!dictation || !recording) return false;
    this.#letGo();
    const { makeText } = recording.finish();
    this.#core.work.add(dictation, makeText, { isRecording: false, micCaptureStatus: 'inactive' });
    this.#micRecovery.stop();
    return true;
  }

  /** Abandons a recording, which it answers, or a start that still waits for its microphone. */
  cancelRecording(): CancelledRecording | null {
    const [dictation, recording] = [this.#dictation, this.#recording];
    this.#letGo();
    if (!recording) dictation?.cancel();
    if (!dictation || !recording) return null;
    const { makeText, setAside } = recording.finish();
    changeState(this.#core.state, { isRecording: false, micCaptureStatus: 'inactive' });
    this.#micRecovery.stop();
    this.#dismissPreview();
    let kept: Promise<void> | undefined;
    return {
      setAside() {
        kept = setAside();
      },
      transcribe: () => this.#core.work.add(dictation, async () => kept?.then(makeText)),
      discard() {
        dictation.cancel();
        void makeText();
      },
    };
  }

  /**
   * Gives up every text that is still to come, or that of a dictation that was spoken until just now. Answers whether there was
   * anything to cancel.
   */
  cancelProcessing(which: 'all' | 'last' = 'all'): boolean {
    if (!this.#core.work.cancel(which)) return false;
    // The last one's turn had not come yet
    if (this.#core.state.isProcessing) return true;
    this.#core.reasoning.cancel();
    // No result will come that closes it.
    this.#dismissPreview();
    return true;
  }

  shouldUseStreaming(): boolean {
    return this.#streaming.shouldUseStreaming();
  }
  getStreamingProviderName(): string {
    return this.#streaming.getStreamingProviderName();
  }
  warmupStreamingConnection(): Promise<boolean> {
    return this.#streaming.warmupStreamingConnection();
  }

  // The finished text.

  safePaste(text: string, dictation: Dictation, options?: DictationPasteOptions): Promise<boolean | null> {
    return this.#history.safePaste(text, dictation, options);
  }
  /** For a text that the user wants after all, perhaps with others that have to be heard again first. */
  pasteInTurn(text: string, dictation: Dictation, options?: DictationPasteOptions): void {
    this.#core.work.inTurn(dictation, () => void this.safePaste(text, dictation, options));
  }
  saveTranscription(dictation: DictationTranscriptionResult): Promise<boolean> {
    return this.#history.saveTranscription(dictation);
  }

  /** The session lets go of the engine. A running recording ends, and nobody hears of it any more. */
  cleanup(): void {
    const { state } = this.#core;
    state.isClosed = true;
    state.callbacks = {};
    if (this.#recording) this.#recording.abandon();
    else this.#dictation?.cancel();
    this.#letGo();
    this.#micRecovery.stop();
    this.#microphone.close();
    this.#streaming.close();
    this.#worklet.release();
  }

  #begin(recording: RunningRecording, requestedAt: number): void {
    const { settings, logger, followsSystemDefaultMic } = this.#needs;
    const { state } = this.#core;
    state.isStartInProgress = false;
    this.#recording = recording;
    changeState(state, { isRecording: true, micCaptureStatus: 'active' });
    const followDefault = followsSystemDefaultMic(settings.get());
    void this.#micRecovery.start(recording.stream, { followDefault });
    void this.#microphone.followScreenReader();
    const micReadyMs = Math.round(performance.now() - requestedAt);
    logger.info('Recording started with microphone', describeMicrophone(recording.stream), 'audio');
    logger.info('Recording start timing', { micReadyMs }, 'audio');
  }

  #failToStart(dictation: Dictation, error: unknown): void {
    this.#letGo();
    this.#needs.logger.error('Failed to start recording', { error: String(error) }, 'audio');
    this.#core.state.callbacks.onError?.(describeRecordingStartError(error), dictation);
  }

  /** From now on the next dictation may have the microphone. */
  #letGo(): void {
    this.#core.state.isStartInProgress = false;
    this.#dictation = null;
    this.#recording = null;
  }

  #isRecorded(dictation: Dictation): boolean {
    return this.#dictation === dictation && this.#recording !== null;
  }

  #dismissPreview(): void {
    this.#needs.bridge.dismissDictationPreview().catch(() => undefined);
  }

  /** The recording waits for another microphone, unless nobody would bring one. */
  #outliveRecorder(dictation: Dictation): void {
    if (!this.#isRecorded(dictation)) return;
    if (this.#micRecovery.started) void this.#micRecovery.recover('recorder-stopped');
    else this.stopRecording();
  }

  async #replaceActiveMic(replacement: MediaStream): Promise<void> {
    if (!this.#recording) throw new Error('Recording is no longer active');
    await this.#recording.replaceMicrophone(replacement);
  }

  async #acquireReplacement(reason: MicRecoveryReason): Promise<MediaStream> {
    const { device, streams } = this.#microphone;
    const refreshSystemDefault = reason === 'devicechange' || reason === 'devicechange-ended';
    try {
      return await streams.open(await device.getAudioConstraints({ refreshSystemDefault }));
    } catch (error) {
      const message = 'Preferred mic unavailable during recovery, falling back to default';
      this.#needs.logger.debug(message, { error: String(error) }, 'audio');
      return streams.open(await device.getAudioConstraints({ forceDefaultMic: true }));
    }
  }
}
