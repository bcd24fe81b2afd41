import type { Logger } from '../../../shared/logger.ts';
import { firstPaint } from '../../firstPaint.ts';
import { type AudioPlatform, browserAudio, wakeAudioEngine } from '../audio/audioPlatform.ts';
import { PcmWorklet } from '../audio/pcmWorklet.ts';
import { BatchRecorder } from '../batch/batchRecorder.ts';
import { LocalEngineAudio } from '../batch/localEngineAudio.ts';
import { RecordingHandover } from '../batch/recordingHandover.ts';
import {
  ActiveMicRecoveryController,
  type MicRecoveryReason,
} from '../microphone/activeMicRecoveryController.ts';
import { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import type { ResolveMicrophone } from '../microphone/preferredMicrophone.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings, SettingsSource } from '../recordingSettings.ts';
import type {
  AgentSelectionContext,
  AudioManagerCallbacks,
  AudioManagerState,
  DictationTranscriptionResult,
  MicCaptureStatus,
  PreparedCapture,
} from '../types.ts';
import { DictationLanguage, type TextRules } from './dictationLanguage.ts';
import { DictationRequest } from './dictationRequest.ts';
import { createEngineState, isBusy } from './engineState.ts';
import type {
  DictationPasteOptions,
  EngineCore,
  HistoryPart,
  ReasoningPart,
  StreamingPart,
  StreamingSurroundings,
  TranscriptionPart,
} from './parts.ts';
import { ProcessingPipelines } from './processingPipelines.ts';

export interface AudioManagerNeeds {
  settings: SettingsSource;
  bridge: RecordingBridge;
  logger: Logger;
  textRules: TextRules;
  createReasoning: (core: Pick<EngineCore, 'state' | 'request'>) => ReasoningPart;
  resolveMicrophone: ResolveMicrophone;
  followsSystemDefaultMic: (settings: RecordingSettings) => boolean;
  createHistory: (core: EngineCore) => HistoryPart;
  createTranscription: (core: EngineCore, history: HistoryPart) => TranscriptionPart;
  createStreaming: (surroundings: StreamingSurroundings) => StreamingPart;
  platform?: AudioPlatform;
}

/** The pill's one recording engine: from an open microphone to a finished text, one dictation at a time. */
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

  constructor(needs: AudioManagerNeeds) {
    const { settings, bridge, logger, platform = browserAudio } = needs;
    const getSettings = () => settings.get();
    const state = createEngineState();
    const pipelines = new ProcessingPipelines(state);
    const request = new DictationRequest({ bridge, getSettings, logger });
    const reasoning = needs.createReasoning({ state, request });
    const language = new DictationLanguage({
      request,
      getSettings,
      rules: needs.textRules,
      processTranscriptionCore: (...dictation) => reasoning.processTranscriptionCore(...dictation),
    });
    this.#needs = needs;
    this.#platform = platform;
    this.#core = { state, pipelines, request, language, reasoning };
    this.#history = needs.createHistory(this.#core);
    this.#transcription = needs.createTranscription(this.#core, this.#history);
    this.#microphone = new MicrophoneAccess({
      platform,
      settings,
      bridge,
      logger,
      resolveMicrophone: needs.resolveMicrophone,
      isCapturing: () => this.#batch.isCapturing || state.isStreaming,
      willStream: () => this.#streaming.shouldUseStreaming(),
      localEngineAudio: new LocalEngineAudio({
        platform,
        worklet: this.#worklet,
        bridge,
        logger,
        getSettings,
      }),
    });
    this.#micRecovery = new ActiveMicRecoveryController({
      mediaDevices: platform.mediaDevices,
      acquire: (reason) => this.#acquireReplacement(reason),
      onRecovered: (replacement) => this.#replaceActiveMic(replacement),
      onStatusChange: (status) => this.#setMicCaptureStatus(status),
    });
    const beginMicRecovery = (stream: MediaStream) => this.#beginMicRecovery(stream);
    this.#batch = new BatchRecorder({
      state,
      request,
      platform,
      bridge,
      getSettings,
      logger,
      microphone: this.#microphone,
      recovery: this.#micRecovery,
      beginMicRecovery,
      handover: new RecordingHandover({
        state,
        pipelines,
        request,
        getSettings,
        bridge,
        logger,
        transcription: this.#transcription,
        history: this.#history,
      }),
    });
    this.#streaming = needs.createStreaming({
      core: this.#core,
      history: this.#history,
      platform,
      worklet: this.#worklet,
      microphone: this.#microphone,
      beginMicRecovery,
      endMicRecovery: () => this.#micRecovery.stop(),
      startBatch: () => this.startRecording(),
    });
  }

  /** Replaces all callbacks; one that is not given is not called. */
  setCallbacks(callbacks: AudioManagerCallbacks): void {
    this.#core.state.callbacks = callbacks;
  }

  getState(): AudioManagerState {
    const { state } = this.#core;
    return {
      isRecording: state.isRecording,
      isProcessing: state.isProcessing,
      isStreaming: state.isStreaming,
      isStreamingStartInProgress: state.isStreamingStartInProgress,
      isFinalizingStreaming: state.isFinalizingStreaming,
      micCaptureStatus: state.micCaptureStatus,
    };
  }

  // What the next recording is for.

  get voiceAgentRequested(): boolean {
    return this.#core.request.voiceAgentRequested;
  }
  get translationRequested(): boolean {
    return this.#core.request.translationRequested;
  }
  setVoiceAgentRequested(requested: boolean): void {
    this.#core.request.setVoiceAgentRequested(requested);
  }
  setAssistantSelectionContext(context: AgentSelectionContext | null): void {
    this.#core.request.setAssistantSelectionContext(context);
  }
  setTranslationRequested(requested: boolean): void {
    this.#core.request.setTranslationRequested(requested);
  }
  beginScreenContextCapture(): void {
    this.#core.request.beginScreenContextCapture();
  }
  beginSelectionCapture(): void {
    this.#core.request.beginSelectionCapture();
  }

  // The microphone.

  /** Does ahead of the first press what only that one would wait for, and after the window's first picture. */
  async cacheMicrophoneDeviceId(): Promise<void> {
    const awake = firstPaint().then(() => wakeAudioEngine(this.#platform));
    await Promise.all([this.#microphone.device.cacheMicrophoneDeviceId(), awake]);
  }
  /** Null when refused or failed. A start that waits for the device must not see it opened a second time. */
  async prepareMicCapture(): Promise<PreparedCapture | null> {
    const { state } = this.#core;
    if (state.isClosed || state.isStartInProgress || isBusy(state)) return null;
    return this.#microphone.prepareMicCapture();
  }
  cancelPreparedMicCapture(): void {
    this.#microphone.cancelPreparedMicCapture();
  }
  getRecordingAudioLevel(): number | null {
    return this.#batch.getRecordingAudioLevel() ?? this.#streaming.getAudioLevel();
  }

  // Recording first and transcribing afterwards.

  startRecording(): Promise<boolean> {
    this.#transcription.warmUp();
    this.#core.reasoning.warmUp();
    return this.#batch.startRecording();
  }
  stopRecording(): boolean {
    return this.#batch.stopRecording();
  }
  cancelRecording(): boolean {
    return this.#batch.cancelRecording();
  }

  // Recording over a live connection.

  get streamingFinalText(): string {
    return this.#streaming.streamingFinalText;
  }
  get streamingPartialText(): string {
    return this.#streaming.streamingPartialText;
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
  startStreamingRecording(): Promise<boolean> {
    this.#core.reasoning.warmUp();
    return this.#streaming.startStreamingRecording();
  }
  stopStreamingRecording(): Promise<boolean> {
    return this.#streaming.stopStreamingRecording();
  }
  cancelStreamingRecording(): Promise<boolean> {
    return this.#streaming.cancelStreamingRecording();
  }

  // The finished text.

  safePaste(text: string, options?: DictationPasteOptions): Promise<boolean> {
    return this.#history.safePaste(text, options);
  }
  saveTranscription(dictation: DictationTranscriptionResult): Promise<boolean> {
    return this.#history.saveTranscription(dictation);
  }

  /** Answers whether there was anything to cancel. */
  cancelProcessing(): boolean {
    const { state, pipelines, request } = this.#core;
    if (!state.isProcessing) return false;
    pipelines.cancel();
    this.#streaming.requestCancellation();
    this.#transcription.abort();
    this.#core.reasoning.cancel();
    request.forgetCaptures();
    // No result will come that closes it.
    this.#needs.bridge.dismissDictationPreview().catch(() => undefined);
    // A streamed dictation reports idle itself; earlier, a start would be accepted that it still blocks.
    if (state.isFinalizingStreaming) return true;
    state.isProcessing = false;
    state.callbacks.onStateChange?.({ isRecording: false, isProcessing: false });
    return true;
  }

  /** The session lets go of the engine. A running recording ends, and nobody hears of it any more. */
  cleanup(): void {
    const { state } = this.#core;
    state.isClosed = true;
    this.#micRecovery.stop();
    this.#microphone.close();
    this.#batch.close();
    this.#streaming.close();
    this.#worklet.release();
    state.callbacks = {};
  }

  #setMicCaptureStatus(micCaptureStatus: MicCaptureStatus): void {
    const { state } = this.#core;
    state.micCaptureStatus = micCaptureStatus;
    const { isRecording, isProcessing, isStreaming } = state;
    state.callbacks.onStateChange?.({ isRecording, isProcessing, isStreaming, micCaptureStatus });
  }

  #beginMicRecovery(stream: MediaStream): void {
    const { settings, followsSystemDefaultMic } = this.#needs;
    // A very short recording can be over by now.
    if (!this.#core.state.isRecording) return;
    void this.#micRecovery.start(stream, { followDefault: followsSystemDefaultMic(settings.get()) });
  }

  async #replaceActiveMic(replacement: MediaStream): Promise<void> {
    const { isRecording, isStreaming } = this.#core.state;
    if (!isRecording) throw new Error('Recording is no longer active');
    if (isStreaming) await this.#streaming.replaceStreamingMic(replacement);
    else await this.#batch.replaceBatchMic(replacement);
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
