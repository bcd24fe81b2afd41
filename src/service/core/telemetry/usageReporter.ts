import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import type { TelemetryConsentStore } from './telemetryConsentStore.ts';
import { type EventSource, validateTelemetryEvent } from './telemetryEvents.ts';
import type { UsageEvent } from './usageClient.ts';

const FLUSH_INTERVAL_MS = 60_000;
/** As many start a batch at once. */
const FLUSH_AT = 20;
/** Beyond it the oldest go. */
const MAX_QUEUE = 200;

export type TrackResult = { queued: true } | { queued: false; reason: string };

interface UsageNeeds {
  config: TelemetryConfig;
  consent: Pick<TelemetryConsentStore, 'get' | 'onChange'>;
  logger: Logger;
  flushIntervalMs?: number;
}

/** Gathers usage events and sends them in batches. What waits here is gone as soon as the user turns them off. */
export class UsageReporter {
  readonly #needs: UsageNeeds;
  readonly #stopListening: () => void;
  #queue: UsageEvent[] = [];
  #timer: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(needs: UsageNeeds) {
    this.#needs = needs;
    this.#stopListening = needs.consent.onChange((now, before) => {
      if (!now.usageStatistics) this.#clear();
      // What was gathered under one id must not show up under the next.
      else if (now.installId !== before.installId) this.#queue = [];
    });
  }

  get queueLength(): number {
    return this.#queue.length;
  }

  track(event: unknown, properties?: unknown, source?: EventSource): TrackResult {
    const { config, logger } = this.#needs;
    if (!config.usageStatisticsAvailable) return { queued: false, reason: 'unconfigured' };
    if (!this.#isEnabled()) return { queued: false, reason: 'consent' };
    const checked = validateTelemetryEvent(event, properties, source);
    if (!checked.ok) {
      const { reason } = checked;
      logger.debug('Telemetry event rejected', { event: String(event).slice(0, 64), reason }, 'telemetry');
      return { queued: false, reason };
    }
    this.#queue.push({ event: checked.event, properties: checked.properties, timestamp: new Date() });
    this.#queue = this.#queue.slice(-MAX_QUEUE);
    this.#timer ??= setInterval(
      () => void this.flush(),
      this.#needs.flushIntervalMs ?? FLUSH_INTERVAL_MS,
    ).unref();
    if (this.#queue.length >= FLUSH_AT) void this.flush();
    return { queued: true };
  }

  /** Answers how many events went out. Those of a batch that fails are gone. */
  async flush(): Promise<number> {
    const { config, consent, logger } = this.#needs;
    if (!this.#isEnabled()) {
      this.#clear();
      return 0;
    }
    const { installId } = consent.get();
    const { analyticsKey, analyticsHost } = config;
    if (!installId || !analyticsKey || !analyticsHost || this.#queue.length === 0) return 0;
    const events = this.#queue;
    this.#queue = [];
    try {
      const { sendUsageBatch } = await import('./usageClient.ts');
      const isAllowed = () => consent.get().usageStatistics;
      await sendUsageBatch({ key: analyticsKey, host: analyticsHost, installId, events, isAllowed });
      return events.length;
    } catch (error) {
      logger.warn('Usage statistics flush failed', { error: messageOf(error) }, 'telemetry');
      return 0;
    }
  }

  /** Sends a last batch, if there is time. */
  async shutdown(timeoutMs = 3000): Promise<void> {
    const lastBatch = this.flush();
    this.#stopped = true;
    await answerWithin(lastBatch, timeoutMs, 0);
    this.#clear();
    this.#stopListening();
  }

  /** Read at every step, so that the switch takes effect at once. */
  #isEnabled(): boolean {
    const { config, consent } = this.#needs;
    return config.usageStatisticsAvailable && !this.#stopped && consent.get().usageStatistics;
  }

  #clear(): void {
    this.#queue = [];
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}
