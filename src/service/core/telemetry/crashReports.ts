import { homedir, userInfo } from 'node:os';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { CrashClient, type CrashClientNeeds } from './crashClient.ts';
import type { CrashedError } from './crashEvent.ts';
import { type HelperExit, helperExitEvent } from './helperExitReporter.ts';
import type { TelemetryConsentStore } from './telemetryConsentStore.ts';
import { TelemetryScrubber } from './telemetryScrubber.ts';

const MAX_HELPER_REPORTS_PER_HELPER = 3;

interface CrashReportNeeds extends Pick<CrashClientNeeds, 'config' | 'release' | 'environment'> {
  consent: Pick<TelemetryConsentStore, 'get' | 'onChange'>;
  logger: Logger;
}

/** Everything that may become a crash report passes here. */
export class CrashReports {
  readonly #needs: CrashReportNeeds;
  readonly #reportsOfHelper = new Map<string, number>();
  readonly #client: CrashClient;
  #isEnding = false;

  constructor(needs: CrashReportNeeds) {
    this.#needs = needs;
    const username = attempt(() => userInfo().username, '');
    const scrubber = new TelemetryScrubber({ homeDir: homedir(), username });
    this.#client = new CrashClient({ ...needs, scrubber, isEnabled: this.#isEnabled });
    needs.consent.onChange(({ crashReports }) => {
      if (!crashReports) this.#client.clearBreadcrumbs();
    });
  }

  captureError(crashed: CrashedError): void {
    this.#report((client) => client.captureError(crashed));
  }

  reportHelperExit(exit: HelperExit): void {
    const reports = this.#reportsOfHelper.get(exit.helper) ?? 0;
    if (this.#isEnding || !this.#isEnabled() || reports >= MAX_HELPER_REPORTS_PER_HELPER) return;
    this.#reportsOfHelper.set(exit.helper, reports + 1);
    this.#report((client) => client.captureMessage(helperExitEvent(exit)));
  }

  /** A window's page that the browser has lost. */
  reportLostPage(reason: string): void {
    if (this.#isEnding) return;
    const message = `'Page' process exited with '${reason}'`;
    this.#report((client) => {
      client.captureMessage({ message, tags: { 'event.process': 'renderer', 'exit.reason': reason } });
      client.addBreadcrumb('child-process', message);
    });
  }

  /** What the shell did before an error, as the name of an event. */
  note(event: string): void {
    if (this.#isEnabled()) this.#client.addBreadcrumb('shell', event);
  }

  /** Every helper and every page is ended from now on, which is no crash. */
  beginShutdown(): void {
    this.#isEnding = true;
  }

  async flush(timeoutMs: number): Promise<void> {
    if (this.#isEnabled()) await this.#client.flush(timeoutMs);
  }

  /** Read at every step, so that the switch takes effect at once. */
  readonly #isEnabled = (): boolean => this.#needs.consent.get().crashReports;

  /** Whatever was thrown may be made to throw again when it is looked at, and that would end the service. */
  #report(report: (client: CrashClient) => void): void {
    if (!this.#isEnabled()) return;
    try {
      report(this.#client);
    } catch (error) {
      this.#needs.logger.debug('A crash report could not be made', { error: messageOf(error) }, 'telemetry');
    }
  }
}
