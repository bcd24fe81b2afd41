import type { StreamingOptions } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import {
  buildStreamingSessionOptions,
  resolveStreamingProviderName,
  type StreamingProviderName,
} from '../../../shared/speech/dictationStreamingRouting.ts';
import type { SettingsFields } from '../../settings/index.ts';
import { isBusy } from '../engine/engineState.ts';
import type { StreamingPart, StreamingSurroundings } from '../engine/parts.ts';
import { describeMicrophone } from '../microphone/mediaTracks.ts';
import {
  type DictationFailure,
  type SpeechEngine,
  toDictationFailure,
} from '../transcription/speechEngine.ts';
import { describeFailure } from '../transcription/transcription.ts';
import type { RouteKind } from '../types.ts';
import { LiveTranscript } from './liveTranscript.ts';
import { StreamedAudio, type StreamedAudioNeeds } from './streamedAudio.ts';
import { streamedOutcome, WORTH_KEEPING_SECONDS } from './streamedOutcome.ts';
import { type StreamingProviderBinding, shouldUseStreaming } from './streamingProviders.ts';
import {
  describeBrokenStream,
  describeStreamingStartError,
  LOCAL_ENGINE_INSTEAD,
} from './streamingStartError.ts';
import { StreamingWarmup } from './streamingWarmup.ts';

export interface StreamingRecorderNeeds extends StreamingSurroundings, Pick<StreamedAudioNeeds, 'logger'> {
  bridge: StreamedAudioNeeds['bridge'] & { dismissDictationPreview(): Promise<unknown> };
  bindingOf(provider: StreamingProviderName): StreamingProviderBinding;
  cloud: SpeechEngine;
  getSettings(): SettingsFields;
  onSettingsChange(listener: () => void): () => void;
}

/** All that belongs to one dictation, so that nothing of it can reach the next. */
interface Session {
  provider: StreamingProviderName;
  live: LiveTranscript;
  audio: StreamedAudio;
  cancellation: AbortController;
  stopRequested: boolean;
  /** The one stop or cancel, which later ones join. */
  ending?: Promise<boolean>;
}

/** Fails as soon as the signal does; a cold microphone and a handshake can each take many seconds. */
const unlessAborted = <Answer>(promise: Promise<Answer>, signal: AbortSignal): Promise<Answer> =>
  new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    promise.then(resolve, reject);
  });

/** Dictation over a live connection: the provider hears the words while they are spoken. */
export class StreamingRecorder implements StreamingPart {
  readonly #needs: StreamingRecorderNeeds;
  readonly #warmup: StreamingWarmup;
  readonly #stopFollowingSettings: () => void;
  #session: Session | null = null;

  constructor(needs: StreamingRecorderNeeds) {
    const { state } = needs.core;
    this.#needs = needs;
    this.#warmup = new StreamingWarmup({
      ...needs,
      chosenProvider: () => (this.shouldUseStreaming() ? this.getStreamingProviderName() : null),
      options: () => this.#optionsFor(this.getStreamingProviderName(), needs.getSettings().preferredLanguage),
      isIdle: () => !(this.#session || state.isClosed || state.isStartInProgress || state.isRecording),
    });
    this.#stopFollowingSettings = needs.onSettingsChange(() => this.#warmup.followChoice());
  }

  get streamingFinalText(): string {
    return this.#session?.live.finalText ?? '';
  }

  get streamingPartialText(): string {
    return this.#session?.live.partialText ?? '';
  }

  shouldUseStreaming(): boolean {
    return shouldUseStreaming(this.#needs.getSettings());
  }

  getStreamingProviderName(): StreamingProviderName {
    return resolveStreamingProviderName({ settings: this.#needs.getSettings(), context: 'dictation' });
  }

  getAudioLevel(): number | null {
    return this.#session?.audio.level ?? null;
  }

  warmupStreamingConnection(): Promise<boolean> {
    return this.#warmup.warmUp();
  }

  /** Answers whether the dictation runs; a failure has then been reported. */
  async startStreamingRecording(): Promise<boolean> {
    const { state, reasoning } = this.#needs.core;
    if (this.#session || state.isClosed || state.isStartInProgress || isBusy(state)) return false;
    const session = this.#createSession();
    state.isStartInProgress = true;
    state.isStreamingStartInProgress = true;
    reasoning.warmUp();
    const failure = await this.#connect(session).then(() => null, toDictationFailure);
    state.isStartInProgress = false;
    state.isStreamingStartInProgress = false;
    if (session.cancellation.signal.aborted) return false;
    if (failure) return this.#giveUp(session, failure);
    if (session.stopRequested) this.#stopByItself();
    return true;
  }

  async stopStreamingRecording(): Promise<boolean> {
    const session = this.#session;
    if (!session) return false;
    if (session.ending) return session.ending;
    session.stopRequested = true;
    const { isStreamingStartInProgress, isRecording } = this.#needs.core.state;
    if (!isStreamingStartInProgress)
      return this.#end(session, () => this.#finalizeStreamingRecording(session));
    if (isRecording) this.#stopListening(session);
    return true;
  }

  async cancelStreamingRecording(): Promise<boolean> {
    const { core, bridge } = this.#needs;
    const session = this.#session;
    if (!session) return false;
    this.requestCancellation();
    core.reasoning.cancel();
    core.request.forgetCaptures();
    bridge.dismissDictationPreview().catch(() => undefined);
    return session.ending ?? this.#end(session, () => session.live.abandon().then(() => true));
  }

  requestCancellation(): void {
    this.#abandon();
    this.#session?.audio.forget();
  }

  async replaceStreamingMic(replacement: MediaStream): Promise<void> {
    if (!this.#session) throw new Error('Streaming audio pipeline is unavailable');
    this.#session.audio.replaceMic(replacement);
  }

  /** The user did not cancel, so what was said stays on the disk to be recovered. */
  close(): void {
    this.#stopFollowingSettings();
    this.#abandon();
    this.#warmup.close();
  }

  #optionsFor(providerName: StreamingProviderName, language: string): StreamingOptions {
    const settings = this.#needs.getSettings();
    const { voiceAgentRequested } = this.#needs.core.request;
    const keyterms = this.#needs.core.language.getKeyterms(settings);
    return buildStreamingSessionOptions({ providerName, settings, language, keyterms, voiceAgentRequested });
  }

  get #routeKind(): RouteKind {
    return this.#needs.core.request.translationRequested ? 'translation' : null;
  }

  #createSession(): Session {
    const { core, bindingOf, logger } = this.#needs;
    const provider = this.getStreamingProviderName();
    const audio = new StreamedAudio((frame) => live.send(frame), this.#needs);
    const live: LiveTranscript = new LiveTranscript({
      binding: bindingOf(provider),
      logger,
      onPartial: (text) => core.state.callbacks.onPartialTranscript?.(text),
      onError: (reason) => {
        logger.error('Streaming provider error', { provider, error: reason });
        core.state.callbacks.onError?.(describeBrokenStream(reason));
        if (core.state.isStreaming)
          logger.warn('Connection lost during streaming, auto-stopping', {}, 'streaming');
        this.#stopByItself();
      },
    });
    this.#session = { provider, live, audio, cancellation: new AbortController(), stopRequested: false };
    return this.#session;
  }

  async #connect(session: Session): Promise<void> {
    const { provider, live, audio } = session;
    const { signal } = session.cancellation;
    const { core, beginMicRecovery, logger } = this.#needs;
    const requestedAt = performance.now();
    const stream = await unlessAborted(audio.open(signal), signal);
    signal.throwIfAborted();
    const micReadyMs = Math.round(performance.now() - requestedAt);
    this.#report('recording');
    logger.info('Streaming recording started with microphone', describeMicrophone(stream), 'streaming');
    if (session.stopRequested) this.#stopListening(session);
    else beginMicRecovery(stream);
    const options = this.#optionsFor(provider, core.language.getEffectiveSttLanguage());
    const answer = await unlessAborted(live.start(options), signal);
    if (!answer.success) throw codedError(answer.error || 'Failed to start streaming session', answer);
    const { usedWarmConnection } = answer;
    const totalMs = Math.round(performance.now() - requestedAt);
    logger.info('Streaming start timing', { micReadyMs, totalMs, usedWarmConnection }, 'streaming');
  }

  #stopByItself(): void {
    this.stopStreamingRecording().catch((error) =>
      this.#needs.logger.error('Auto-stop after connection loss failed', error),
    );
  }

  /** The provider can still keep the user waiting, and what he says after his stop is not for it. */
  #stopListening({ audio }: Session): void {
    this.#needs.endMicRecovery();
    void audio.end(this.#routeKind);
  }

  /** What was said while the provider kept the user waiting goes to the history. */
  async #giveUp(session: Session, failure: DictationFailure): Promise<boolean> {
    const { core, history, getSettings, startBatch, logger } = this.#needs;
    const { state } = core;
    const hadMicrophone = state.isRecording;
    const isLocalNow = failure.code === 'NETWORK_ERROR' && getSettings().useLocalWhisper;
    await this.#end(session, async () => {
      const { recording, durationSeconds } = await session.audio.end(this.#routeKind);
      if (recording && durationSeconds > WORTH_KEEPING_SECONDS)
        void history.saveFailedTranscription(recording, failure);
      else session.audio.forget();
      await session.live.abandon();
      return false;
    });
    if (session.cancellation.signal.aborted) return false;
    if (isLocalNow) state.callbacks.onError?.(LOCAL_ENGINE_INSTEAD);
    if (isLocalNow || failure.code === 'NO_API') {
      logger.debug('Streaming API not configured, falling back to regular recording', {}, 'streaming');
      return startBatch();
    }
    logger.error('Failed to start streaming recording', {
      provider: session.provider,
      error: failure.message,
    });
    state.callbacks.onError?.(describeStreamingStartError(failure, hadMicrophone));
    return false;
  }

  /** Reports the processing before the first wait, so that no press gets in between, and idle however it ends. */
  #end(session: Session, work: () => Promise<boolean>): Promise<boolean> {
    this.#needs.core.pipelines.supersede();
    this.#report('processing');
    this.#needs.endMicRecovery();
    session.ending = work().finally(() => {
      this.#session = null;
      this.#report('idle');
    });
    return session.ending;
  }

  async #finalizeStreamingRecording(session: Session): Promise<boolean> {
    const { core, history, logger } = this.#needs;
    const { provider, live, audio } = session;
    const { signal } = session.cancellation;
    const stoppedAt = performance.now();
    const recorded = await audio.end(this.#routeKind);
    logger.info('Recording stopped', { durationSeconds: recorded.durationSeconds }, 'streaming');
    const streamed = { ...recorded, ...(await live.finish()), provider, failure: live.failure };
    if (signal.aborted) return true;
    const timing = {
      totalStopMs: Math.round(performance.now() - stoppedAt),
      textLength: streamed.text.length,
    };
    logger.info('Streaming stop timing', timing, 'streaming');
    const outcome = await streamedOutcome(streamed, signal, this.#needs).catch(toDictationFailure);
    if (signal.aborted) return true;
    const { callbacks } = core.state;
    if (outcome instanceof Error) {
      callbacks.onError?.(describeFailure(outcome));
      if (recorded.recording) void history.saveFailedTranscription(recorded.recording, outcome);
    } else if (outcome) {
      callbacks.onTranscriptionComplete?.({ ...outcome, ...core.request.takePendingResultExtras() });
      history.reportDictationCompleted(outcome);
    }
    void session.ending?.then(() => {
      // After a break the user has been told the reason, and "nothing heard" would take its place.
      if (!outcome && live.failure === undefined)
        callbacks.onTranscriptionComplete?.({ success: true, text: '' });
      return this.warmupStreamingConnection();
    });
    return !(outcome instanceof Error);
  }

  #abandon(): void {
    this.#session?.cancellation.abort();
    this.#session?.audio.close();
    void this.#session?.live.abandon();
  }

  #report(phase: 'recording' | 'processing' | 'idle'): void {
    const { state } = this.#needs.core;
    const isRecording = phase === 'recording';
    const flags = { isRecording, isStreaming: isRecording, isProcessing: phase === 'processing' };
    Object.assign(state, flags, { isFinalizingStreaming: flags.isProcessing });
    state.callbacks.onStateChange?.(flags);
  }
}
