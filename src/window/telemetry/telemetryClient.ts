import type { TelemetryConsentPatch, TelemetryState } from '../../shared/bridge/applicationRecords.ts';
import type { Bridge } from '../../shared/bridge/index.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { NO_TELEMETRY } from '../../shared/telemetry/telemetryState.ts';

type TelemetryBridge = Pick<
  Bridge,
  | 'telemetryGetState'
  | 'telemetrySetConsent'
  | 'telemetryResetInstallId'
  | 'telemetryTrack'
  | 'reportWindowError'
  | 'onTelemetryStateChanged'
>;

/**
 * This window's mirror of what may be sent. The service decides and checks everything again; the mirror only spares it
 * what it would drop.
 */
export class TelemetryClient {
  readonly #bridge: TelemetryBridge;
  readonly #subscribers = new Set<() => void>();
  #state: TelemetryState = NO_TELEMETRY;
  #started: Promise<void> | undefined;
  #capture: ((error: unknown) => void) | undefined;

  constructor(bridge: TelemetryBridge) {
    this.#bridge = bridge;
  }

  /** Only the first call does anything. */
  readonly initRendererTelemetry = (): Promise<void> => {
    this.#started ??= this.#start();
    return this.#started;
  };

  readonly getState = (): TelemetryState => this.#state;

  /** Starts the mirror, if nothing has yet, and answers the subscription's end. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#subscribers.add(listener);
    void this.initRendererTelemetry();
    return () => void this.#subscribers.delete(listener);
  };

  readonly trackTelemetry = (event: string, properties: Record<string, string | boolean>): void => {
    if (this.#state.usageStatistics) this.#bridge.telemetryTrack(event, properties);
  };

  readonly captureTelemetryException = (error: unknown): void => this.#capture?.(error);

  readonly updateTelemetryConsent = async (patch: TelemetryConsentPatch): Promise<TelemetryState> =>
    this.#apply(await this.#bridge.telemetrySetConsent(patch));

  readonly requestTelemetryInstallIdReset = async (): Promise<TelemetryState> =>
    this.#apply(await this.#bridge.telemetryResetInstallId());

  async #start(): Promise<void> {
    this.#bridge.onTelemetryStateChanged((state) => this.#apply(state));
    this.#apply(await this.#bridge.telemetryGetState().catch(() => NO_TELEMETRY));
    if (!this.#state.crashReportsAvailable) return;
    try {
      const { watchWindowErrors } = await import('./windowErrors.ts');
      this.#capture = watchWindowErrors((error) => {
        if (this.#state.crashReports) this.#bridge.reportWindowError(error);
      });
    } catch (error) {
      console.warn('Crash reporting failed to start in this window:', messageOf(error));
    }
  }

  #apply(state: TelemetryState): TelemetryState {
    this.#state = { ...NO_TELEMETRY, ...state };
    for (const listener of [...this.#subscribers]) listener();
    return this.#state;
  }
}
