/*
 * Joins the user's consent, crash reports and usage statistics into one object for the service.
 * The constructor sets up consent and crash reporting at once, so faults are caught early, while
 * the usage reporter is loaded by startTelemetry(). What the build does not offer stays null, and
 * calls to it fall through without effect. A change of consent goes to the store, which then calls
 * back to push the new state to the windows. At the end shutdownTelemetry() closes the intake and
 * sends what is left.
 */
import type { ChildProcess } from 'node:child_process';
import type { EventEmitter } from 'node:events';
import { PRODUCT_SLUG } from '../../../shared/brand.ts';
import type {
  TelemetryConsentPatch,
  TelemetryState,
  WindowError,
} from '../../../shared/bridge/applicationRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { NO_TELEMETRY } from '../../../shared/telemetry/telemetryState.ts';
import type { Shell } from '../../../shell/index.ts';
import { CrashReports } from './crashReports.ts';
import { watchHelperProcess } from './helperExitReporter.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import { TelemetryConsentStore } from './telemetryConsentStore.ts';
import type { EventSource } from './telemetryEvents.ts';
import type { TrackResult, UsageReporter } from './usageReporter.ts';

/**
 * In milliseconds. Both senders get this limit and run side by side, so the two waits do not add
 * up.
 */
const SHUTDOWN_MS = 3000;

interface TelemetryNeeds {
  config: TelemetryConfig;
  userData: string;
  version: string;
  /** The release channel, which reports are told apart by. */
  environment: string;
  logger: Logger;
  /** Tells every window. */
  pushState(state: TelemetryState): void;
}

/** Crash reports and usage statistics. Without an address to send them to, nothing of this does anything. */
export class Telemetry {
  readonly #needs: TelemetryNeeds;
  readonly #consent: TelemetryConsentStore | null = null;
  readonly #crashes: CrashReports | null = null;
  #usage: UsageReporter | null = null;
  /**
   * Goes from false to true once and is not set back; track() refuses events from then on.
   */
  #isEnding = false;

  constructor(needs: TelemetryNeeds) {
    const { config, userData, version, environment, logger, pushState } = needs;
    this.#needs = needs;
    // Leaves the consent store and crash reports null, so that no file is read and no listener is
    // added.
    if (!this.isConfigured()) return;
    const consent = new TelemetryConsentStore({ directory: userData, logger });
    this.#consent = consent;
    if (config.crashReportsAvailable) {
      const release = `${PRODUCT_SLUG}@${version}`;
      this.#crashes = new CrashReports({ config, consent, logger, release, environment });
    }
    // The store has already taken over the new choice when it calls this, so the state read here
    // is the new one. It is also limited to what the build offers, which the bare consent is not.
    consent.onChange(() => pushState(this.getTelemetryState()));
  }

  isConfigured(): boolean {
    const { crashReportsAvailable, usageStatisticsAvailable } = this.#needs.config;
    return crashReportsAvailable || usageStatisticsAvailable;
  }

  /** Once the pill stands: loading what counts takes a moment. */
  async startTelemetry(): Promise<void> {
    const { config, version, logger } = this.#needs;
    if (!this.#consent || !config.usageStatisticsAvailable || this.#usage) return;
    // Loaded on demand, so a build without usage statistics never loads this module here.
    const { UsageReporter } = await import('./usageReporter.ts');
    this.#usage = new UsageReporter({ config, consent: this.#consent, logger });
    // Goes through track(), so nothing is counted if the shutdown began while the module was
    // loading.
    this.track('app_opened', { version, os: process.platform, arch: process.arch });
  }

  track(event: unknown, properties?: unknown, source?: EventSource): TrackResult {
    if (!this.#usage || this.#isEnding) return { queued: false, reason: 'unconfigured' };
    return this.#usage.track(event, properties, source);
  }

  /**
   * A switch shows as on when the build offers it and the user's choice is true. With no analytics
   * key, for example, usageStatistics is false even if the file says true.
   */
  getTelemetryState(): TelemetryState {
    const { crashReportsAvailable, usageStatisticsAvailable } = this.#needs.config;
    const consent = this.#consent?.get();
    return {
      ...NO_TELEMETRY,
      crashReportsAvailable,
      usageStatisticsAvailable,
      crashReports: crashReportsAvailable && consent?.crashReports === true,
      usageStatistics: usageStatisticsAvailable && consent?.usageStatistics === true,
    };
  }

  /** Changes only the switches that this build offers. */
  setTelemetryConsent(patch: TelemetryConsentPatch): TelemetryState {
    const { crashReportsAvailable, usageStatisticsAvailable } = this.#needs.config;
    // Object() makes an empty object of null and a wrapper of a string like 'on'. Neither has the
    // two fields, so both come out undefined and the store leaves its values as they are.
    const { crashReports, usageStatistics } = Object(patch) as TelemetryConsentPatch;
    // Spreading false adds nothing, so a switch that is not on offer is missing from the patch and
    // keeps its stored value.
    this.#consent?.set({
      ...(crashReportsAvailable && { crashReports }),
      ...(usageStatisticsAvailable && { usageStatistics }),
    });
    return this.getTelemetryState();
  }

  resetTelemetryInstallId(): TelemetryState {
    this.#consent?.resetInstallId();
    return this.getTelemetryState();
  }

  /** Reports this helper program, by a fixed name, when it dies on its own. */
  readonly watchHelperProcess = (child: ChildProcess, helper: string): void => {
    // Calls the imported function of the same name, not this field. That function decides which
    // exits count and hands those to the callback.
    if (this.#crashes) watchHelperProcess(child, helper, (exit) => this.#crashes?.reportHelperExit(exit));
  };

  watchProcess(process: EventEmitter): void {
    // Once a listener for uncaughtException exists, Node no longer ends the process by itself.
    // Without crash reports none is added, so that behaviour stays as it was.
    if (!this.#crashes) return;
    process.on('uncaughtException', (error) => this.#captureStray(error, 'uncaughtException'));
    process.on('unhandledRejection', (reason) => this.#captureStray(reason, 'unhandledRejection'));
  }

  watchShell(shell: Pick<Shell, 'on'>): void {
    const crashes = this.#crashes;
    if (!crashes) return;
    shell.on('second-launch', () => crashes.note('app.second-launch'));
    shell.on('opened', (window) => {
      crashes.note('window.opened');
      window.once('closed', () => crashes.note('window.closed'));
      window.on('page-gone', (reason) => {
        if (reason !== 'clean-exit') crashes.reportLostPage(reason);
      });
    });
  }

  reportWindowError({ name, message, stack, handled }: WindowError): void {
    // A window sends plain values of unchecked type, so each is made a string. The stack from the
    // window replaces the one created here, which would point into the service.
    const error = Object.assign(new Error(String(message)), { name: String(name), stack: String(stack) });
    const tags = { 'event.process': 'renderer' };
    this.#crashes?.captureError({ error, caughtBy: 'window', handled: handled === true, tags });
  }

  beginTelemetryShutdown(): void {
    this.#isEnding = true;
    this.#crashes?.beginShutdown();
  }

  /** Sends what waits, if there is time. */
  async shutdownTelemetry(): Promise<void> {
    this.beginTelemetryShutdown();
    // Waits for both even if one fails, and does not reject. A sender that does not exist counts
    // as done at once.
    await Promise.allSettled([this.#usage?.shutdown(SHUTDOWN_MS), this.#crashes?.flush(SHUTDOWN_MS)]);
  }

  /** An operation that was given up on purpose is no error. */
  #captureStray(error: unknown, caughtBy: string): void {
    // A promise can be rejected with undefined or null, hence the optional access; such a reason
    // is still reported.
    if ((error as Error | undefined)?.name === 'AbortError') return;
    this.#crashes?.captureError({ error, caughtBy, handled: false });
  }
}
