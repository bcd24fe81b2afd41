import {
  defaultStackParser,
  eventFiltersIntegration,
  linkedErrorsIntegration,
  makeNodeTransport,
  NodeClient,
  type NodeOptions,
  nodeContextIntegration,
  Scope,
  systemErrorIntegration,
} from '@sentry/node';
import type { TelemetryConfig } from './telemetryConfig.ts';
import type { TelemetryScrubber } from './telemetryScrubber.ts';

const MAX_BREADCRUMBS = 30;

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

export interface CrashedError {
  error: unknown;
  /** What caught it. */
  caughtBy: string;
  handled: boolean;
  tags?: Record<string, string>;
}

type MakeTransport = NonNullable<NodeOptions['transport']>;
type Transport = ReturnType<MakeTransport>;

/** A report that was made while the user allowed it is dropped when he no longer does. None is stored for later. */
function createGatedTransport(makeTransport: MakeTransport, isOpen: () => boolean): MakeTransport {
  return (options): Transport => {
    const inner = makeTransport(options);
    return {
      send: async (envelope) => (isOpen() ? inner.send(envelope) : {}),
      flush: (timeout) => inner.flush(timeout),
    };
  };
}

/** A message of several lines stands in the stack, too; its lines are no places in the code. */
const parseStack: typeof defaultStackParser = (stack, ...rest) => {
  const places = stack.split('\n').filter((line) => line.startsWith('    at '));
  return defaultStackParser(['', ...places].join('\n'), ...rest);
};

/** Reports hold errors alone: no measurements, no sessions, nothing of the application's log and no lines of its code. */
function buildMainCrashReportOptions({
  config,
  isEnabled,
  scrubber,
  release,
  environment,
}: CrashClientNeeds): ConstructorParameters<typeof NodeClient>[0] {
  return {
    dsn: config.crashReportDsn ?? undefined,
    tunnel: config.crashReportTunnel ?? undefined,
    release,
    environment,
    includeServerName: false,
    dataCollection: { userInfo: false },
    attachStacktrace: false,
    sendClientReports: false,
    enhanceFetchErrorMessages: false,
    enableRuntimeChannelInjection: false,
    ignoreErrors: [/\bEPIPE\b/],
    stackParser: parseStack,
    transport: createGatedTransport(makeNodeTransport, isEnabled),
    integrations: [
      eventFiltersIntegration(),
      linkedErrorsIntegration(),
      systemErrorIntegration(),
      nodeContextIntegration({ culture: false, cloudResource: false }),
    ],
    beforeSend: (event) => (isEnabled() ? (scrubber.scrubEvent(event) as typeof event | null) : null),
    traceLifecycle: 'static',
    beforeSendTransaction: () => null,
  };
}

/** Sends crash reports, scrubbed and only while the user allows it. */
export class CrashClient {
  readonly #scrubber: TelemetryScrubber;
  readonly #client: NodeClient;
  readonly #scope = new Scope();
  #lastStack: unknown;

  constructor(needs: CrashClientNeeds) {
    this.#scrubber = needs.scrubber;
    // Made by hand, as the package's own start reads settings from the environment and watches far more than errors.
    this.#client = new NodeClient(buildMainCrashReportOptions(needs));
    this.#client.init();
  }

  captureError({ error, caughtBy, handled, tags }: CrashedError): void {
    // A timer that fails at every tick makes one report
    const stack = error instanceof Error ? error.stack : error;
    if (stack === this.#lastStack) return;
    this.#lastStack = stack;
    const hint = {
      originalException: error,
      mechanism: { type: caughtBy, handled },
      captureContext: { tags },
    };
    this.#client.captureException(error, hint, this.#scope);
  }

  captureMessage({ message, ...context }: CrashMessage): void {
    this.#client.captureMessage(message, 'error', { captureContext: context }, this.#scope);
  }

  addBreadcrumb(category: string, message: string): void {
    const breadcrumb = this.#scrubber.scrubBreadcrumb({ category, message });
    if (breadcrumb) this.#scope.addBreadcrumb(breadcrumb, MAX_BREADCRUMBS);
  }

  clearBreadcrumbs(): void {
    this.#scope.clearBreadcrumbs();
  }

  async flush(timeoutMs: number): Promise<void> {
    await this.#client.flush(timeoutMs);
  }
}
