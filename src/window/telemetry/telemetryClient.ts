/*
 * Passes usage events, window errors and consent changes to the service, guided by a local mirror
 * of the telemetry state. Starting fills the mirror and, where crash reports are available, loads
 * the error watcher; until then events and errors are dropped. The public methods are arrow
 * fields, so they keep `this` when `index.ts` takes them off the client.
 */
import type { TelemetryConsentPatch, TelemetryState } from '../../shared/bridge/applicationRecords.ts';
import type { Bridge } from '../../shared/bridge/index.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { NO_TELEMETRY } from '../../shared/telemetry/telemetryState.ts';
import { ServiceMirror } from '../bridge/serviceMirror.ts';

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
  readonly mirror: ServiceMirror<TelemetryState>;
  readonly #bridge: TelemetryBridge;
  #started: Promise<void> | undefined;
  /**
   * Set once the watcher runs; while it is undefined, captured errors go nowhere.
   */
  #capture: ((error: unknown) => void) | undefined;

  constructor(bridge: TelemetryBridge) {
    this.#bridge = bridge;
    this.mirror = new ServiceMirror({
      initial: NO_TELEMETRY,
      ask: bridge.telemetryGetState,
      follow: bridge.onTelemetryStateChanged,
    });
  }

  /** Only the first call does anything. */
  readonly startTelemetry = (): Promise<void> => {
    // Keeps the promise, not a flag, so that a second caller waits for the same start.
    this.#started ??= this.#start();
    return this.#started;
  };

  readonly trackTelemetry = (event: string, properties: Record<string, string | boolean>): void => {
    if (this.mirror.get().usageStatistics) this.#bridge.telemetryTrack(event, properties);
  };

  readonly captureTelemetryException = (error: unknown): void => this.#capture?.(error);

  /**
   * If the service refuses, the rejection goes to the caller and the mirror keeps its state.
   */
  readonly updateTelemetryConsent = async (patch: TelemetryConsentPatch): Promise<TelemetryState> =>
    this.mirror.adopt(await this.#bridge.telemetrySetConsent(patch));

  readonly requestTelemetryInstallIdReset = async (): Promise<TelemetryState> =>
    this.mirror.adopt(await this.#bridge.telemetryResetInstallId());

  async #start(): Promise<void> {
    const { crashReportsAvailable } = await this.mirror.start();
    // Availability decides whether the listeners are installed, consent does not.
    if (!crashReportsAvailable) return;
    try {
      const { watchWindowErrors } = await import('./windowErrors.ts');
      this.#capture = watchWindowErrors((error) => {
        // Consent is read at each error, so a change takes effect without installing the listeners
        // again.
        if (this.mirror.get().crashReports) this.#bridge.reportWindowError(error);
      });
    } catch (error) {
      // A failure here costs only the crash reports: the start still resolves, and usage events go
      // on.
      console.warn('Crash reporting failed to start in this window:', messageOf(error));
    }
  }
}
