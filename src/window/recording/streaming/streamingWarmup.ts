import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type {
  StreamingOptions,
  StreamingWarmup as WarmupAnswer,
} from '../../../shared/bridge/cloudSpeech.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { StreamingProviderName } from '../../../shared/speech/dictationStreamingRouting.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import type { StreamingProviderBinding } from './streamingProviders.ts';

interface StreamingWarmupNeeds {
  /** Null when the next dictation will not be streamed. */
  chosenProvider(): StreamingProviderName | null;
  bindingOf(provider: StreamingProviderName): Pick<StreamingProviderBinding, 'warmup' | 'stop'>;
  options(): StreamingOptions;
  isIdle(): boolean;
  microphone: Pick<MicrophoneAccess, 'device' | 'streams'>;
  logger: Logger;
}

/** Opens the provider's session ahead of a dictation, and closes it when the user has chosen otherwise. */
export class StreamingWarmup {
  readonly #needs: StreamingWarmupNeeds;
  #warmed: StreamingProviderName | null = null;
  #warmupFailureStreak = 0;

  constructor(needs: StreamingWarmupNeeds) {
    this.#needs = needs;
    // A session goes on with the key that opened it, also when the user has removed that key.
    addEventListener('api-key-changed', () => needs.isIdle() && this.close());
  }

  /** Never fails. A delivery may ask for it after the next dictation has begun, and is refused then. */
  readonly warmUp = singleFlight(async (): Promise<boolean> => {
    const { chosenProvider, bindingOf, options, isIdle, microphone, logger } = this.#needs;
    const provider = chosenProvider();
    if (!provider) logger.debug('Streaming warmup skipped - not in streaming mode', {}, 'streaming');
    if (!provider || !isIdle()) return false;
    this.followChoice();
    this.#warmed = provider;
    const [answer] = await Promise.all([
      bindingOf(provider).warmup(options()),
      microphone.device.cacheMicrophoneDeviceId(),
    ]).catch((error): [WarmupAnswer] => [{ success: false, error: messageOf(error) }]);
    if (!answer.success) return this.#reportWarmupFailure(provider, answer);
    if (isIdle()) await microphone.streams.warmMicDriverIfCold('streaming');
    this.#warmupFailureStreak = 0;
    logger.info('Streaming connection warmed up', { provider, alreadyWarm: answer.alreadyWarm }, 'streaming');
    return true;
  });

  /** Some providers charge for a session by the minute. */
  followChoice(): void {
    if (this.#warmed !== this.#needs.chosenProvider() && this.#needs.isIdle()) this.close();
  }

  close(): void {
    if (this.#warmed)
      this.#needs
        .bindingOf(this.#warmed)
        .stop()
        .catch(() => undefined);
    this.#warmed = null;
  }

  /** The next start would make the same connection, so each failure announces a failing dictation. */
  #reportWarmupFailure(provider: string, { error, code }: WarmupAnswer): false {
    const { logger } = this.#needs;
    if (code === 'NO_API') logger.debug('Streaming warmup skipped - API not configured', {}, 'streaming');
    else
      logger.error('Streaming warmup failed', {
        provider,
        error,
        code,
        consecutiveFailures: ++this.#warmupFailureStreak,
      });
    return false;
  }
}
