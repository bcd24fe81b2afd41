/*
 * Runs a dictation whose sound goes to a streaming provider while it is spoken, and turns its end
 * into text, a history entry or an error. `open` starts the microphone first and lets the
 * connection follow in the background, so the caller has its stream before the provider has
 * answered. The handle it returns leads to `#finish`, whose two closures share one promise of what
 * was heard, for delivery or for setting aside. The set of running recordings keeps the warmup
 * away from the provider until such a promise has settled.
 */
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { StreamingOptions } from '../../../shared/bridge/cloudSpeech.ts';
import { STREAMING_ONLY_PROVIDERS } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import {
  buildStreamingSessionOptions,
  resolveStreamingProviderName,
  type StreamingProviderName,
} from '../../../shared/speech/dictationStreamingRouting.ts';
import type { SettingsFields } from '../../settings/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import type {
  FinishedRecording,
  RunningRecording,
  StreamingPart,
  StreamingSurroundings,
} from '../engine/parts.ts';
import {
  type DictationFailure,
  type SpeechEngine,
  toDictationFailure,
} from '../transcription/speechEngine.ts';
import { describeFailure } from '../transcription/transcription.ts';
import type { DictationRecording } from '../types.ts';
import type { StreamedAudioNeeds } from './streamedAudio.ts';
import { type Streamed, streamedOutcome, WORTH_KEEPING_SECONDS } from './streamedOutcome.ts';
import { StreamedRecording } from './streamedRecording.ts';
import { type StreamingProviderBinding, shouldUseStreaming } from './streamingProviders.ts';
import { describeStreamingStartError, RECORDS_ON } from './streamingStartError.ts';
import { StreamingWarmup } from './streamingWarmup.ts';

interface StreamingRecorderNeeds extends StreamingSurroundings, Pick<StreamedAudioNeeds, 'logger'> {
  bridge: StreamedAudioNeeds['bridge'];
  bindingOf(provider: StreamingProviderName): StreamingProviderBinding;
  /**
   * Nothing in this class calls it. It travels with the needs that are handed on to
   * `StreamedRecording` and `streamedOutcome`.
   */
  cloud: SpeechEngine;
  getSettings(): SettingsFields;
  onSettingsChange(listener: () => void): () => void;
}

/** Dictation over a live connection: the provider hears the words while they are spoken. */
export class StreamingRecorder implements StreamingPart {
  readonly #needs: StreamingRecorderNeeds;
  readonly #warmup: StreamingWarmup;
  readonly #stopFollowingSettings: () => void;
  /**
   * Shared by all recordings of this recorder, so that their work on provider sessions goes
   * through one queue.
   */
  readonly #sessions = new SerialQueue();
  /** Those that have their provider's session, or wait for it. */
  readonly #running = new Set<StreamedRecording>();

  constructor(needs: StreamingRecorderNeeds) {
    const { state } = needs.core;
    this.#needs = needs;
    this.#warmup = new StreamingWarmup({
      ...needs,
      // Null makes `warmUp` return false, and makes `followChoice` close a session that was warmed
      // before.
      chosenProvider: () => (this.shouldUseStreaming() ? this.getStreamingProviderName() : null),
      options: () => this.#optionsFor(),
      // Both halves are needed. The state covers a start that has not reached `#running` yet, and
      // `#running` covers a recording that has stopped but whose last words are still awaited.
      isIdle: () =>
        this.#running.size === 0 && !(state.isClosed || state.isStartInProgress || state.isRecording),
    });
    this.#stopFollowingSettings = needs.onSettingsChange(() => this.#warmup.followChoice());
  }

  shouldUseStreaming(): boolean {
    return shouldUseStreaming(this.#needs.getSettings());
  }

  getStreamingProviderName(): StreamingProviderName {
    return resolveStreamingProviderName(this.#needs.getSettings());
  }

  warmupStreamingConnection(): Promise<boolean> {
    return this.#warmup.warmUp();
  }

  async open(dictation: Dictation): Promise<RunningRecording> {
    const recording = this.#createRecording(dictation);
    const { audio } = recording;
    try {
      const stream = await audio.open(dictation.signal);
      // Added once the microphone is open, so a failed `open` leaves no entry behind, and before
      // `connect`, so the warmup already counts as busy when the connection begins.
      this.#running.add(recording);
      // Not awaited, so that speaking can begin while the provider is still being reached. A
      // failure comes as the resolved value and may arrive long after the caller has its handle.
      void recording.connect().then((failure) => failure && this.#hearStartFailure(failure, dictation));
      return {
        stream,
        getLevel: () => audio.level,
        replaceMicrophone: async (replacement) => audio.replaceMic(replacement),
        finish: () => this.#finish(recording, dictation),
        abandon: () => audio.close(),
      };
    } catch (error) {
      // The caller gets no handle when this throws, so the audio has to be closed here.
      audio.forget();
      audio.close();
      throw error;
    }
  }

  /** The user did not cancel, so what was said stays on the disk to be recovered. */
  close(): void {
    this.#stopFollowingSettings();
    // This includes recordings that are already finishing, because they stay in the set until
    // their `finish` settles.
    for (const recording of this.#running) recording.leaveProvider();
    this.#warmup.close();
  }

  /**
   * A warmup passes no dictation: the language is then the plain preferred one and no voice agent
   * is requested. With a dictation, its own language rules decide.
   */
  #optionsFor(dictation?: Dictation): StreamingOptions {
    const { core, getSettings } = this.#needs;
    const settings = getSettings();
    return buildStreamingSessionOptions({
      providerName: this.getStreamingProviderName(),
      settings,
      language: dictation
        ? core.languageOf(dictation).getEffectiveSttLanguage(settings)
        : settings.preferredLanguage,
      keyterms: settings.customDictionary,
      voiceAgentRequested: dictation?.voiceAgentRequested ?? false,
    });
  }

  #createRecording(dictation: Dictation): StreamedRecording {
    const { core, bindingOf, isRecorded } = this.#needs;
    // Read once, so that `provider` and `binding` below belong together even if the settings
    // change in between.
    const provider = this.getStreamingProviderName();
    // `onPartial` reads `recording` inside its own initializer, hence the written type, which
    // TypeScript could not infer. The callback must not run before the constructor has returned,
    // since the constant is not set until then.
    const recording: StreamedRecording = new StreamedRecording({
      ...this.#needs,
      dictation,
      provider,
      binding: bindingOf(provider),
      sessions: this.#sessions,
      // A function, so the settings are read when the session is asked for and not when the
      // recording is created.
      options: () => this.#optionsFor(dictation),
      onPartial(text) {
        dictation.liveText = recording.heard;
        core.state.callbacks.onPartialTranscript?.(text, dictation);
      },
      // Whoever has spoken already hears how it ends
      onOutOfReach: () => isRecorded(dictation) && core.state.callbacks.onError?.(RECORDS_ON, dictation),
    });
    return recording;
  }

  /**
   * Logs and perhaps stops, but tells the user nothing: that is left to `#giveUp`. After NO_API
   * the recording goes on and `makeText` hands the whole of it to `processAudio`; after
   * NETWORK_ERROR the dictation is stopped here.
   */
  #hearStartFailure(failure: DictationFailure, dictation: Dictation): void {
    const { core, stopRecording, logger } = this.#needs;
    if (dictation.isCancelled || core.state.isClosed) return;
    logger.error('Failed to start streaming recording', { error: failure.message, code: failure.code });
    // Another engine can hear the recording when it is whole. Otherwise the user need not go on speaking
    if (failure.code !== 'NO_API') stopRecording(dictation);
  }

  #finish(recording: StreamedRecording, dictation: Dictation): FinishedRecording {
    const { core, history, transcription } = this.#needs;
    // Begun at once and not inside the closures, so the recording is finished a single time,
    // whichever closure runs. `finally` takes it out of `#running` after a failure too; otherwise
    // the warmup would stay blocked.
    const hearing = recording.finish().finally(() => this.#running.delete(recording));
    const setAside = async () => {
      const { recording: recorded } = await hearing;
      if (recorded && !core.state.isClosed) await history.saveDiscardedTranscription(recorded);
    };
    const makeText = async () => {
      const streamed = await hearing;
      // The window may have closed, or the user cancelled, while the last words were awaited, so
      // both are asked after the wait.
      if (core.state.isClosed) return;
      if (dictation.isCancelled) return setAside();
      const { recording: recorded, startFailure } = streamed;
      // `processAudio` takes the dictation over from here, so the settling and the warmup below
      // are skipped.
      if (startFailure?.code === 'NO_API' && recorded) return transcription.processAudio(recorded, dictation);
      if (startFailure) this.#giveUp(streamed, startFailure, dictation);
      else await this.#deliver(streamed, dictation);
      // `#giveUp` and some ends of `#deliver` have settled it already. For a delivered text this
      // is the call that does it.
      core.work.settle(dictation);
      // The recording has left `#running` by now, so it does not itself stand in the way of this
      // warmup.
      void this.warmupStreamingConnection();
    };
    return { makeText, setAside };
  }

  /** What was said while the provider kept the user waiting goes to the history. */
  #giveUp({ recording, durationSeconds }: Streamed, failure: DictationFailure, dictation: Dictation): void {
    const { core, history } = this.#needs;
    // A recording of exactly WORTH_KEEPING_SECONDS is not saved; it has to be longer.
    if (recording && durationSeconds > WORTH_KEEPING_SECONDS)
      void history.saveFailedTranscription(recording, failure);
    else recording?.release?.();
    core.work.settle(dictation);
    // Comes before `onError`, so that whoever shows the error already finds `tryAgain` on the
    // dictation.
    this.#offerRecording(recording, dictation);
    core.state.callbacks.onError?.(describeStreamingStartError(failure), dictation);
  }

  /** Some providers take no recording: the user has to speak to them again. */
  #offerRecording(recording: DictationRecording | null, dictation: Dictation): void {
    const { core, transcription } = this.#needs;
    // The retry is new work for the same dictation and sends the whole recording through ordinary
    // transcription instead of a stream.
    if (recording && !STREAMING_ONLY_PROVIDERS.has(this.getStreamingProviderName()))
      dictation.tryAgain = () =>
        core.work.add(dictation, () => transcription.processAudio(recording, dictation));
  }

  async #deliver(streamed: Streamed, dictation: Dictation): Promise<void> {
    const { core, history } = this.#needs;
    const { recording } = streamed;
    // A rejection becomes a value here, so one chain below handles all ends. The order of its
    // tests matters: a cancel wins over text and failure, an Error must be caught before the test
    // for any outcome, and what is left means that nothing was heard.
    const outcome = await streamedOutcome(streamed, dictation, this.#needs).catch(toDictationFailure);
    const { callbacks } = core.state;
    if (dictation.isCancelled) {
      if (recording) void history.saveDiscardedTranscription(recording);
    } else if (outcome instanceof Error) {
      core.work.settle(dictation);
      // After a fatal selection edit no retry is offered, though the recording is still saved as
      // failed.
      if (!outcome.selectionEditFatal) this.#offerRecording(recording, dictation);
      callbacks.onError?.(describeFailure(outcome), dictation);
      if (recording) void history.saveFailedTranscription(recording, outcome);
    } else if (outcome) {
      // The extras are spread last and win over fields of the same name in the outcome.
      callbacks.onTranscriptionComplete?.({ ...outcome, ...dictation.takePendingResultExtras() }, dictation);
      history.reportDictationCompleted(outcome);
    } else {
      core.work.settle(dictation);
      // Silence is reported as a success with empty text, so the caller still learns that the
      // dictation is over.
      callbacks.onTranscriptionComplete?.({ success: true, text: '' }, dictation);
    }
  }
}
