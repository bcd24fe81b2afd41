import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { deferred } from '../../../shared/async/deferred.ts';
import type { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { unlessAborted } from '../../../shared/async/unlessAborted.ts';
import type { StreamingOptions } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import { STREAMING_ONLY_PROVIDERS } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import type { StreamingProviderName } from '../../../shared/speech/dictationStreamingRouting.ts';
import { mayPassByItself } from '../../../shared/speech/mayPassByItself.ts';
import type { Dictation } from '../engine/dictation.ts';
import { type DictationFailure, toDictationFailure } from '../transcription/speechEngine.ts';
import { StreamedAudio, type StreamedAudioNeeds } from './streamedAudio.ts';
import type { Streamed } from './streamedOutcome.ts';
import { type LiveText, StreamedTranscript } from './streamedTranscript.ts';
import type { StreamingProviderBinding } from './streamingProviders.ts';

const NOTHING: LiveText = { text: '', isWhole: false, model: undefined };
const RETRY_PAUSES_MS = [1000, 3000, 7000];
const LATER_PAUSE_MS = 15_000;
/** Each is sent the whole dictation, and one that breaks so often has another reason than the network. */
const MOST_SESSIONS = 4;
/** So long a stop waits for a connection. */
const LAST_ATTEMPT_MS = 5000;

interface StreamedRecordingNeeds extends StreamedAudioNeeds {
  dictation: Dictation;
  provider: StreamingProviderName;
  binding: StreamingProviderBinding;
  /** The service has one live session at a time, and the last words of a dictation may still be on their way. */
  sessions: SerialQueue;
  options(): StreamingOptions;
  onPartial(text: string): void;
  /** The provider hears no more, and the first attempt to reach it again has failed. */
  onOutOfReach(reason: DictationFailure): void;
}

const noAnswer = (): DictationFailure =>
  codedError('The provider did not answer', {
    code: 'NETWORK_ERROR',
    messageKey: 'streaming.errors.cloudUnreachable.timeout',
  });

const longer = (one: string, other: string): string => (one.length > other.length ? one : other);

/** One streamed dictation. It is recorded from its press on, and its provider hears all of it once it is its turn. */
export class StreamedRecording {
  readonly audio: StreamedAudio;
  readonly #needs: StreamedRecordingNeeds;
  readonly #connected = deferred<DictationFailure | null>();
  readonly #ending = deferred<void>();
  readonly #over = deferred<void>();
  /** All of the dictation, for another session when one breaks. */
  readonly #frames: Uint8Array[] = [];
  #live: StreamedTranscript;
  #sessionCount = 0;
  /** What the sessions before this one had heard. */
  #formerText = '';
  /** Why the provider hears nothing at the moment. */
  #trouble: DictationFailure | undefined;
  #reconnecting: Promise<void> | undefined;
  #isEnding = false;
  #isOver = false;

  /** Made before the microphone opens, so that the graph is ready for its first sound. */
  constructor(needs: StreamedRecordingNeeds) {
    this.#needs = needs;
    this.#live = this.#openTranscript();
    this.audio = new StreamedAudio((frame) => {
      this.#frames.push(frame);
      this.#live.send(frame);
    }, needs);
  }

  /** All that was heard so far. */
  get heard(): string {
    return longer(this.#formerText, this.#live.heard);
  }

  /** Answers what keeps the provider from listening, or null once it does or may do so later. */
  connect(): Promise<DictationFailure | null> {
    const { dictation, sessions } = this.#needs;
    dictation.signal.addEventListener('abort', () => this.leaveProvider());
    void sessions.run(async () => {
      const failure = await this.#startSession().then(() => null, toDictationFailure);
      const isLasting = failure !== null && !mayPassByItself(failure);
      if (isLasting) this.leaveProvider();
      else if (failure) this.#comeBackFrom(failure);
      this.#connected.resolve(isLasting ? failure : null);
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
    this.#isEnding = true;
    this.#ending.resolve();
    const heard = startFailure ? NOTHING : await this.#hearLastWords();
    this.leaveProvider();
    const timing = {
      totalStopMs: Math.round(performance.now() - stoppedAt),
      textLength: heard.text.length,
    };
    logger.info('Streaming stop timing', timing, 'streaming');
    return { ...recorded, ...heard, provider, startFailure, failure: this.#trouble };
  }

  /** The next dictation may have the session. */
  leaveProvider(): void {
    this.#isOver = true;
    this.#ending.resolve();
    void this.#live.abandon().then(() => this.#over.resolve());
  }

  #openTranscript(): StreamedTranscript {
    return new StreamedTranscript({
      ...this.#needs,
      onError: (error) => this.#comeBackFrom(error),
    });
  }

  async #startSession(options: StreamingOptions = this.#needs.options()): Promise<void> {
    const { dictation, logger } = this.#needs;
    if (this.#isOver) throw new Error('The dictation is over');
    const requestedAt = performance.now();
    const answer = await unlessAborted(this.#live.start(options), dictation.signal);
    if (!answer.success) throw codedError(answer.error || 'Failed to start streaming session', answer);
    this.#sessionCount++;
    const { usedWarmConnection } = answer;
    const totalMs = Math.round(performance.now() - requestedAt);
    logger.info('Streaming start timing', { totalMs, usedWarmConnection }, 'streaming');
  }

  #comeBackFrom(trouble: DictationFailure): void {
    const { provider, logger } = this.#needs;
    logger.error('Streaming provider error', { provider, error: trouble.message });
    this.#trouble = trouble;
    if (this.#isEnding) return;
    this.#reconnecting ??= this.#reconnect().finally(() => {
      this.#reconnecting = undefined;
    });
  }

  async #reconnect(): Promise<void> {
    for (let attempt = 0; !this.#isOver; attempt++) {
      const isLast = this.#isEnding;
      if (await this.#hearAnew()) return;
      if (attempt === 0 && this.#trouble) this.#needs.onOutOfReach(this.#trouble);
      if (isLast || this.#sessionCount >= MOST_SESSIONS) return;
      await answerWithin(this.#ending.promise, RETRY_PAUSES_MS[attempt] ?? LATER_PAUSE_MS, undefined);
    }
  }

  /** Another session is sent the whole dictation. Answers whether there is one. */
  async #hearAnew(): Promise<boolean> {
    if (this.#isOver || this.#sessionCount >= MOST_SESSIONS) return false;
    this.#formerText = this.heard;
    await this.#live.abandon();
    this.#live = this.#openTranscript();
    for (const frame of this.#frames) this.#live.send(frame);
    try {
      await this.#startSession({ ...this.#needs.options(), forceNew: true });
      this.#trouble = undefined;
      return true;
    } catch (failure) {
      this.#trouble = toDictationFailure(failure);
      return false;
    }
  }

  async #hearLastWords(): Promise<LiveText> {
    if (this.#reconnecting) await answerWithin(this.#reconnecting, LAST_ATTEMPT_MS, undefined);
    const heard = await this.#live.finish();
    if (heard.isWhole && !this.#trouble) return heard;
    // Any other provider can be sent the recording
    const isHeardOnlyLive = STREAMING_ONLY_PROVIDERS.has(this.#needs.provider);
    const hasAnother = isHeardOnlyLive && (await answerWithin(this.#hearAnew(), LAST_ATTEMPT_MS, false));
    const last = hasAnother ? await this.#live.finish() : heard;
    if (isHeardOnlyLive && !last.isWhole) this.#trouble ??= noAnswer();
    return last.isWhole && !this.#trouble ? last : { ...last, text: longer(this.#formerText, last.text) };
  }
}
