import type { Bridge } from '../../../shared/bridge/index.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Translate } from '../../../shared/translate.ts';
import {
  type DictationInputKind,
  type DictationLifecycle,
  resolveLifecycleInputKind,
} from '../../../shared/windows/dictationLifecycle.ts';
import type { SettingsFields } from '../../settings/index.ts';
import type { DictationCues } from '../audio/dictationCues.ts';
import type { AudioManager } from '../engine/audioManager.ts';
import { canStartDictation } from '../rules/dictationReadiness.ts';
import type {
  AudioManagerStateChange,
  DictationTranscriptionResult,
  MicCaptureStatus,
  RecordingError,
} from '../types.ts';
import { DesktopHold, type DesktopHoldNeeds } from './desktopHold.ts';
import { DictationNotices } from './dictationNotices.ts';
import { FloatingPreview, type FloatingPreviewNeeds } from './floatingPreview.ts';
import { ResultDelivery, type ResultDeliveryNeeds } from './resultDelivery.ts';
import type { SessionOptions } from './sessionOptions.ts';

const COMPANION_AUDIO_LEVEL_INTERVAL_MS = 80;

/** What the window shows of its dictation. */
export interface DictationState {
  isRecording: boolean;
  isProcessing: boolean;
  isStreaming: boolean;
  /** The recording is a command to the assistant. */
  isAssistantVoice: boolean;
  /** The microphone is being made ready. */
  isPreparing: boolean;
  /** A stop was asked for, and the recording has not ended yet. */
  isStopping: boolean;
  micCaptureStatus: MicCaptureStatus;
  /** The last delivered text. */
  transcript: string;
  /** What a live connection has heard of the sentence being spoken. */
  partialTranscript: string;
}

export const atRest: DictationState = {
  isRecording: false,
  isProcessing: false,
  isStreaming: false,
  isAssistantVoice: false,
  isPreparing: false,
  isStopping: false,
  micCaptureStatus: 'inactive',
  transcript: '',
  partialTranscript: '',
};

export interface DictationKind {
  voiceAgentRequested?: boolean;
  translationRequested?: boolean;
}

export interface DictationSessionNeeds {
  engine: AudioManager;
  bridge: ResultDeliveryNeeds['bridge'] &
    DesktopHoldNeeds['bridge'] &
    FloatingPreviewNeeds['bridge'] &
    Pick<
      Bridge,
      | 'onToggleDictation'
      | 'onToggleVoiceAgent'
      | 'onToggleTranslation'
      | 'onStartDictation'
      | 'onStopDictation'
      | 'onPrepareDictation'
      | 'onCancelDictationPreparation'
      | 'onDictationForceStopped'
      | 'dictationLifecycleStateChanged'
      | 'dictationAudioLevelChanged'
      | 'captureDictationTarget'
      | 'setScreenContextEnabled'
    >;
  /** Called after every change. */
  show(state: DictationState): void;
  getSettings(): SettingsFields;
  getOptions(): SessionOptions;
  cues: Pick<DictationCues, 'playStartCue' | 'playStopCue'>;
  translate: Translate;
  logger: Logger;
}

/**
 * Drives the engine for the service's pushes and the pill's clicks. The service only asks; what the dictation really
 * does it learns from this session.
 */
export class DictationSession {
  readonly #needs: DictationSessionNeeds;
  readonly #notices: DictationNotices;
  readonly #delivery: ResultDelivery;
  readonly #preview: FloatingPreview;
  readonly #desktop: DesktopHold;
  readonly #unsubscribes: Array<() => void>;
  /** A start that still waits for its microphone, which can take a cold driver many seconds. */
  #starting: { stopRequested: boolean } | null = null;
  #state = atRest;
  #lastKind: DictationKind = {};
  #lastReport = '';
  #wasForceStopped = false;
  #isMicLossAnnounced = false;
  #levelTimer: ReturnType<typeof setInterval> | undefined;

  constructor(needs: DictationSessionNeeds) {
    const { engine, bridge, getSettings, getOptions } = needs;
    this.#needs = needs;
    this.#notices = new DictationNotices({
      ...needs,
      retry: () => void this.performStartRecording(this.#lastKind),
    });
    this.#preview = new FloatingPreview(needs);
    this.#desktop = new DesktopHold(needs);
    this.#delivery = new ResultDelivery({
      ...needs,
      notices: this.#notices,
      preview: this.#preview,
      wasForceStopped: () => this.#wasForceStopped,
    });
    engine.setCallbacks({
      onStateChange: (change) => this.#follow(change),
      onError: (error) => this.#fail(error),
      onNoAudio: () => this.#hearNothing(),
      onTranscriptionComplete: (result) => this.#deliver(result),
      onPartialTranscript: (text) => this.#showPartial(text),
      onTranslationFallback: ({ reason }) => this.#explainTranslation(reason),
    });
    void engine.cacheMicrophoneDeviceId();
    this.#reportLifecycle('idle');
    bridge.setScreenContextEnabled(getSettings().voiceAgentScreenContext).catch(() => undefined);
    if (engine.shouldUseStreaming()) void engine.warmupStreamingConnection();

    const obey = (act: () => unknown) => () => {
      void act();
      getOptions().onToggle?.();
    };
    this.#unsubscribes = [
      bridge.onToggleDictation(obey(() => this.handleToggle())),
      bridge.onToggleVoiceAgent(obey(() => this.handleToggle({ voiceAgentRequested: true }))),
      bridge.onToggleTranslation(obey(() => this.handleToggle({ translationRequested: true }))),
      bridge.onStartDictation(obey(() => this.performStartRecording())),
      bridge.onStopDictation(obey(() => this.performStopRecording())),
      bridge.onPrepareDictation((push) => this.#prepare(push?.inputKind ?? 'dictation')),
      bridge.onCancelDictationPreparation(() => {
        if (this.#starting) void this.cancelRecording();
        else this.#endPreparation();
      }),
      bridge.onDictationForceStopped((push) => {
        if (push?.reason === 'timeout' || push?.reason === 'reset') this.#wasForceStopped = true;
      }),
    ];
  }

  close(): void {
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.#needs.engine.cleanup();
    this.#desktop.release();
    clearInterval(this.#levelTimer);
    this.#reportLifecycle('idle');
  }

  async handleToggle(kind: DictationKind = {}): Promise<void> {
    const state = this.#needs.engine.getState();
    if (this.#starting || state.isRecording) await this.performStopRecording();
    else if (canStartDictation(state)) await this.performStartRecording(kind);
  }

  /** Answers whether it records; if not, the user knows why. */
  async performStartRecording(kind: DictationKind = {}): Promise<boolean> {
    const { engine, bridge, getOptions, logger } = this.#needs;
    if (this.#starting) return false;
    this.#lastKind = kind;
    this.#wasForceStopped = false;
    if (!canStartDictation(engine.getState())) return false;
    const starting = { stopRequested: false };
    this.#starting = starting;
    this.#preview.begin();
    this.#set({ isPreparing: true, isStopping: false, isAssistantVoice: kind.voiceAgentRequested === true });
    // The text will go to the program that has the focus now.
    bridge
      .captureDictationTarget()
      .catch((error) => logger.warn('Failed to refresh dictation target', { error: String(error) }, 'audio'));
    this.#describe(kind);
    this.#reportLifecycle('preparing');
    let started = false;
    try {
      const isStreamed = engine.shouldUseStreaming();
      started = await (isStreamed ? engine.startStreamingRecording() : engine.startRecording());
    } finally {
      this.#starting = null;
      if (!started) {
        this.#set({ isPreparing: false, isStopping: false, isAssistantVoice: false });
        this.#reportLifecycle('idle');
      }
    }
    if (!started) return false;
    getOptions().dismissDictationError?.();
    if (starting.stopRequested) await this.#end();
    return true;
  }

  async performStopRecording(): Promise<boolean> {
    const { engine, cues } = this.#needs;
    if (this.#starting) {
      const isFirst = !this.#starting.stopRequested;
      this.#starting.stopRequested = true;
      this.#set({ isPreparing: false, isStopping: true });
      // Its microphone may be open while the provider still keeps the user waiting.
      if (isFirst && engine.getState().isStreamingStartInProgress) {
        cues.playStopCue();
        this.#desktop.release();
        void engine.stopStreamingRecording();
      }
      return true;
    }
    // The service has refused the start that it had announced, and nothing else would end the wait for it.
    if (this.#state.isPreparing) this.#endPreparation();
    return !this.#state.isStopping && this.#end();
  }

  /** Abandons a preparation, a start or a recording. */
  async cancelRecording(): Promise<boolean> {
    const { engine } = this.#needs;
    this.#endPreparation();
    this.#desktop.release();
    this.#set({ isStopping: false });
    const { isStreaming, isStreamingStartInProgress } = engine.getState();
    const isStreamed = isStreaming || isStreamingStartInProgress;
    return isStreamed ? engine.cancelStreamingRecording() : engine.cancelRecording();
  }

  cancelProcessing(): boolean {
    return this.#needs.engine.cancelProcessing();
  }

  getAudioLevel(): number | null {
    return this.#needs.engine.getRecordingAudioLevel();
  }

  #set(change: Partial<DictationState>): void {
    this.#state = { ...this.#state, ...change };
    this.#needs.show(this.#state);
  }

  /** Tells the service what the dictation does, each thing once. */
  #reportLifecycle(state: DictationLifecycle, kind?: DictationInputKind): void {
    const { engine, bridge } = this.#needs;
    const { voiceAgentRequested, translationRequested } = engine;
    const inputKind = kind ?? resolveLifecycleInputKind(voiceAgentRequested, translationRequested);
    const report = `${state}:${inputKind}`;
    if (report === this.#lastReport) return;
    this.#lastReport = report;
    bridge.dictationLifecycleStateChanged(state, inputKind);
  }

  #describe({ voiceAgentRequested = false, translationRequested = false }: DictationKind): void {
    const { engine, getSettings, getOptions } = this.#needs;
    const selection = voiceAgentRequested ? (getOptions().getAssistantSelectionContext?.() ?? null) : null;
    engine.setVoiceAgentRequested(voiceAgentRequested);
    engine.setAssistantSelectionContext(selection);
    engine.setTranslationRequested(translationRequested);
    if (!voiceAgentRequested) return;
    const screenContextEnabled = getSettings().voiceAgentScreenContext;
    this.#needs.logger.info('Voice agent recording start', { screenContextEnabled }, 'reasoning');
    if (screenContextEnabled) engine.beginScreenContextCapture();
    if (!selection) engine.beginSelectionCapture();
  }

  #prepare(kind: DictationInputKind): void {
    const { engine } = this.#needs;
    if (this.#starting || !canStartDictation(engine.getState())) return;
    this.#set({ isPreparing: true, isAssistantVoice: false });
    this.#reportLifecycle('preparing', kind);
    void engine.prepareMicCapture();
  }

  #endPreparation(): void {
    this.#needs.engine.cancelPreparedMicCapture();
    this.#set({ isPreparing: false });
    if (this.#lastReport.startsWith('preparing:')) this.#reportLifecycle('idle');
  }

  /** The pill shows that it stops until the engine reports that the recording has ended. */
  async #end(): Promise<boolean> {
    const { engine, cues } = this.#needs;
    const { isRecording, isStreaming, isStreamingStartInProgress } = engine.getState();
    if (!isRecording && !isStreamingStartInProgress) return false;
    this.#set({ isPreparing: false, isStopping: true });
    const isStreamed = isStreaming || isStreamingStartInProgress;
    const stopping = isStreamed ? engine.stopStreamingRecording() : engine.stopRecording();
    if (stopping) cues.playStopCue();
    this.#desktop.release();
    const stopped = await stopping;
    if (!stopped) this.#set({ isStopping: false });
    return stopped;
  }

  #follow(change: AudioManagerStateChange): void {
    const { isRecording, isProcessing, isStreaming = false, micCaptureStatus } = change;
    const wasRecording = this.#state.isRecording;
    this.#reportLifecycle(isRecording ? 'recording' : isProcessing ? 'processing' : 'idle');
    if (isRecording) this.#notices.tellDemo({ status: 'listening' });
    else if (isProcessing) this.#notices.tellDemo({ status: 'processing' });
    if (!isRecording) this.#desktop.release();
    else if (!wasRecording && !this.#starting?.stopRequested) {
      this.#needs.cues.playStartCue();
      this.#desktop.take();
    }
    this.#set({
      isRecording,
      isProcessing,
      isStreaming,
      isAssistantVoice: this.#needs.engine.voiceAgentRequested,
      ...(isRecording ? { isPreparing: false } : { isStopping: false }),
      ...(micCaptureStatus && { micCaptureStatus }),
      ...(!isStreaming && { partialTranscript: '' }),
    });
    if (micCaptureStatus) this.#announceMicrophone(micCaptureStatus);
    if (isRecording !== wasRecording) this.#followLevel(isRecording);
  }

  /** Once for each loss, however often another microphone is tried. */
  #announceMicrophone(status: MicCaptureStatus): void {
    if (status === 'unavailable' && !this.#isMicLossAnnounced) {
      this.#isMicLossAnnounced = true;
      this.#notices.tell('micDisconnected');
    } else if (status === 'active' || status === 'inactive') {
      if (status === 'active' && this.#isMicLossAnnounced) this.#notices.tell('micRestored');
      this.#isMicLossAnnounced = false;
    }
  }

  #followLevel(isRecording: boolean): void {
    clearInterval(this.#levelTimer);
    if (!isRecording) return;
    const pass = () => {
      const { bridge, getOptions } = this.#needs;
      const level = this.getAudioLevel();
      if (level === null) return;
      this.#notices.tellDemo({ status: 'level', level });
      // The open assistant panel hides this window's own waveform.
      const isShownElsewhere = getOptions().assistantOpenRef?.current && !this.#state.isAssistantVoice;
      if (isShownElsewhere) bridge.dictationAudioLevelChanged(level);
    };
    this.#levelTimer = setInterval(pass, COMPANION_AUDIO_LEVEL_INTERVAL_MS);
    pass();
  }

  #showPartial(text: string): void {
    this.#notices.tellDemo({ status: 'partial', text });
    this.#set({ partialTranscript: text });
    this.#preview.update(text);
  }

  #deliver(result: DictationTranscriptionResult): void {
    const transcript = this.#delivery.deliver(result);
    if (transcript !== null) this.#set({ transcript });
  }

  #hearNothing(): void {
    this.#set({ isPreparing: false, isStopping: false });
    this.#preview.hide();
    this.#notices.showNoAudio();
  }

  #fail(error: RecordingError): void {
    this.#set({ isPreparing: false, isStopping: false });
    if (error.code === 'TRANSCRIPTION_CANCELLED' || error.code === 'REASON_CANCELLED') return;
    // Its text is still to be read when it could not be pasted.
    if (error.code !== 'PASTE_FAILED') this.#preview.hide();
    this.#notices.showError(error);
  }

  #explainTranslation(reason: 'unreachable' | 'failed'): void {
    this.#needs.getOptions().toast({
      title: this.#notices.text(`translationFallback.${reason}Title`),
      description: this.#notices.text(`translationFallback.${reason}Description`),
      variant: 'destructive',
    });
  }
}
