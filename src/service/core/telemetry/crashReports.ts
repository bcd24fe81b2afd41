import { homedir, userInfo } from 'node:os';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { CrashClient, CrashClientNeeds, CrashedError } from './crashClient.ts';
import { type HelperExit, helperExitEvent } from './helperExitReporter.ts';
import type { TelemetryConsentStore } from './telemetryConsentStore.ts';

const MAX_HELPER_REPORTS_PER_HELPER = 3;
/** What happens before the client is there waits for it, up to this many reports. */
const MAX_WAITING = 10;

interface CrashReportNeeds extends Pick<CrashClientNeeds, 'config' | 'release' | 'environment'> {
  consent: Pick<TelemetryConsentStore, 'get' | 'onChange'>;
  logger: Logger;
}

type Report = (client: CrashClient) => void;

function accountName(): string {
  try {
    return userInfo().username;
  } catch {
    return '';
  }
}

/** Everything that may become a crash report passes here. The client behind it is loaded only while reports are on. */
export class CrashReports {
  readonly #needs: CrashReportNeeds;
  readonly #reportsOfHelper = new Map<string, number>();
  #waiting: Report[] = [];
  #client: CrashClient | null = null;
  #loading: Promise<void> | undefined;
  #mayLoad = false;
  #isEnding = false;

  constructor(needs: CrashReportNeeds) {
    this.#needs = needs;
    needs.consent.onChange(({ crashReports }) => {
      if (crashReports) return void this.#load();
      this.#waiting = [];
      this.#client?.clearBreadcrumbs();
    });
  }

  /** From now on the client may take its share of the processor. */
  start(): Promise<void> {
    this.#mayLoad = true;
    return this.#load();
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
    if (this.#isEnabled()) this.#client?.addBreadcrumb('shell', event);
  }

  /** Every helper and every page is ended from now on, which is no crash. */
  beginShutdown(): void {
    this.#isEnding = true;
  }

  async flush(timeoutMs: number): Promise<void> {
    // A start that failed is what most needs a report
    if (this.#waiting.length > 0) await this.start();
    if (this.#isEnabled()) await this.#client?.flush(timeoutMs);
  }

  /** Read at every step, so that the switch takes effect at once. */
  readonly #isEnabled = (): boolean => this.#needs.consent.get().crashReports;

  #report(report: Report): void {
    if (!this.#isEnabled()) return;
    if (this.#client) this.#make(report, this.#client);
    else if (this.#waiting.length < MAX_WAITING) this.#waiting.push(report);
  }

  /** Whatever was thrown may be made to throw again when it is looked at, and that would end the service. */
  #make(report: Report, client: CrashClient): void {
    try {
      report(client);
    } catch (error) {
      this.#needs.logger.debug('A crash report could not be made', { error: messageOf(error) }, 'telemetry');
    }
  }

  #load(): Promise<void> {
    if (this.#mayLoad && this.#isEnabled()) this.#loading ??= this.#createClient();
    return this.#loading ?? Promise.resolve();
  }

  async #createClient(): Promise<void> {
    const { logger, ...settings } = this.#needs;
    try {
      const [{ CrashClient }, { TelemetryScrubber }] = await Promise.all([
        import('./crashClient.ts'),
        import('./telemetryScrubber.ts'),
      ]);
      const scrubber = new TelemetryScrubber({ homeDir: homedir(), username: accountName() });
      const client = new CrashClient({ ...settings, scrubber, isEnabled: this.#isEnabled });
      this.#client = client;
      for (const report of this.#waiting.splice(0)) this.#make(report, client);
    } catch (error) {
      logger.error('Crash reporting failed to start:', messageOf(error));
    }
  }
}
