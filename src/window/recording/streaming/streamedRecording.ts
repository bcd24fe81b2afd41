import { deferred } from '../../../shared/async/deferred.ts';
import type { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { unlessAborted } from '../../../shared/async/unlessAborted.ts';
import type { StreamingOptions } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { StreamingProviderName } from '../../../shared/speech/dictationStreamingRouting.ts';
import type { Dictation } from '../engine/dictation.ts';
import { type DictationFailure, toDictationFailure } from '../transcription/speechEngine.ts';
import { type LiveText, LiveTranscript } from './liveTranscript.ts';
import { StreamedAudio, type StreamedAudioNeeds } from './streamedAudio.ts';
import type { Streamed } from './streamedOutcome.ts';
import type { StreamingProviderBinding } from './streamingProviders.ts';

const NOTHING: LiveText = { text: '', isWhole: false, model: undefined };

export interface StreamedRecordingNeeds extends StreamedAudioNeeds {
  dictation: Dictation;
  provider: StreamingProviderName;
  binding: StreamingProviderBinding;
  /** The service has one live session at a time, and the last words of a dictation may still be on their way. */
  sessions: SerialQueue;
  options(): StreamingOptions;
  onPartial(text: string): void;
  /** The provider complains in the middle of the dictation. */
  onError(message: string): void;
}

/** One streamed dictation. It is recorded from its press on, and its provider hears all of it once it is its turn. */
export class StreamedRecording {
  readonly audio: StreamedAudio;
  readonly live: LiveTranscript;
  readonly #needs: StreamedRecordingNeeds;
  readonly #connected = deferred<DictationFailure | null>();
  readonly #over = deferred<void>();
  #isOver = false;

  /** Made before the microphone opens, so that the graph is ready for its first sound. */
  constructor(needs: StreamedRecordingNeeds) {
    this.#needs = needs;
    this.live = new LiveTranscript(needs);
    this.audio = new StreamedAudio((frame) => this.live.send(frame), needs);
  }

  /** Answers what kept the provider from listening, or null once it does. */
  connect(): Promise<DictationFailure | null> {
    const { dictation, sessions } = this.#needs;
    dictation.signal.addEventListener('abort', () => this.leaveProvider());
    void sessions.run(async () => {
      const failure = await this.#startSession().then(() => null, toDictationFailure);
      if (failure) this.leaveProvider();
      this.#connected.resolve(failure);
      await this.#over.promise;
    });
    return this.#connected.promise;
  }

  /** The microphone closes at once. Settles when the provider has said its last word. */
  async finish(): Promise<Streamed> {
    const { dictation, provider, logger } = this.#needs;
    const stoppedAt = performance.now();
    const recorded = await this.audio.end(dictation.routeKind);
    logger.info('Recording stopped', { durationSeconds: recorded.durationSeconds }, 'streaming');
    const startFailure = await this.#connected.promise;
    const heard = startFailure ? NOTHING : await this.live.finish();
    this.leaveProvider();
    const timing = {
      totalStopMs: Math.round(performance.now() - stoppedAt),
      textLength: heard.text.length,
    };
    logger.info('Streaming stop timing', timing, 'streaming');
    return { ...recorded, ...heard, provider, startFailure, failure: this.live.failure };
  }

  /** The next dictation may have the session. */
  leaveProvider(): void {
    this.#isOver = true;
    void this.live.abandon().then(() => this.#over.resolve());
  }

  async #startSession(): Promise<void> {
    const { dictation, options, logger } = this.#needs;
    if (this.#isOver) throw new Error('The dictation is over');
    const requestedAt = performance.now();
    const answer = await unlessAborted(this.live.start(options()), dictation.signal);
    if (!answer.success) throw codedError(answer.error || 'Failed to start streaming session', answer);
    const { usedWarmConnection } = answer;
    const totalMs = Math.round(performance.now() - requestedAt);
    logger.info('Streaming start timing', { totalMs, usedWarmConnection }, 'streaming');
  }
}
