import { randomUUID } from 'node:crypto';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { type CrashedError, exceptionsOf, surroundings } from './crashEvent.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import type { TelemetryScrubber } from './telemetryScrubber.ts';

const MAX_BREADCRUMBS = 30;
const REQUEST_TIMEOUT_MS = 10_000;
/** A pipe to a helper that has ended already, and what browsers say of windows that work well. */
const NO_FAULT = /\bEPIPE\b|^ResizeObserver loop|^Script error\.?$/;

export interface CrashClientNeeds {
  config: TelemetryConfig;
  /** Asked when a report is made and again when it is sent. */
  isEnabled(): boolean;
  scrubber: TelemetryScrubber;
  release: string;
  environment: string;
}

/** A report without a stack. */
export interface CrashMessage {
  message: string;
  tags: Record<string, string>;
  fingerprint?: string[];
}

/** Sends crash reports, scrubbed and only while the user allows it. One that fails to go out is gone. */
export class CrashClient {
  readonly #needs: CrashClientNeeds;
  readonly #sending = new Set<Promise<unknown>>();
  #breadcrumbs: Array<Record<string, unknown>> = [];
  #lastStack: unknown;

  constructor(needs: CrashClientNeeds) {
    this.#needs = needs;
  }

  captureError(crashed: CrashedError): void {
    const { error, tags } = crashed;
    // A timer that fails at every tick makes one report
    const stack = error instanceof Error ? error.stack : error;
    if (stack === this.#lastStack) return;
    this.#lastStack = stack;
    const values = exceptionsOf(crashed);
    if (!values.some(({ value }) => NO_FAULT.test(value))) this.#send({ exception: { values }, tags });
  }

  captureMessage(message: CrashMessage): void {
    this.#send({ ...message });
  }

  addBreadcrumb(category: string, message: string): void {
    const timestamp = Date.now() / 1000;
    const breadcrumb = this.#needs.scrubber.scrubBreadcrumb({ category, message, timestamp });
    if (breadcrumb) this.#breadcrumbs = [...this.#breadcrumbs, breadcrumb].slice(-MAX_BREADCRUMBS);
  }

  clearBreadcrumbs(): void {
    this.#breadcrumbs = [];
  }

  async flush(timeoutMs: number): Promise<void> {
    await answerWithin(Promise.all(this.#sending), timeoutMs, []);
  }

  #send(report: Record<string, unknown>): void {
    const { config, isEnabled, scrubber, release, environment } = this.#needs;
    const id = randomUUID().replaceAll('-', '');
    const event = scrubber.scrubEvent({
      event_id: id,
      timestamp: Date.now() / 1000,
      level: 'error',
      platform: 'node',
      release,
      environment,
      contexts: surroundings(),
      breadcrumbs: this.#breadcrumbs,
      ...report,
    });
    const { crashReportTunnel: relay, crashReportDsn: dsn } = config;
    if (!event || !relay) return;
    // The relay reads from the first line whose report this is
    const about = { event_id: id, sent_at: new Date().toISOString(), dsn };
    const body = [about, { type: 'event' }, event].map((line) => JSON.stringify(line)).join('\n');
    const post = async () => {
      if (!isEnabled()) return;
      const response = await fetch(relay, {
        method: 'POST',
        body,
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      });
      await response.body?.cancel();
    };
    const sending: Promise<unknown> = Promise.resolve()
      .then(post)
      .catch(() => undefined)
      .finally(() => this.#sending.delete(sending));
    this.#sending.add(sending);
  }
}
