import { type Environment, readBrandEnv } from '../../../shared/brand.ts';
import { bundledEnvPaths, readBundledEnv } from '../environment/bundledEnv.ts';
import { trustedAddress } from '../environment/trustedAddress.ts';

/** Where reports go. The build decides whether there are any: the source tree holds neither address nor key. */
export interface TelemetryConfig {
  /** The relay that everything goes through; null when none is given, or an unsafe one. */
  readonly host: string | null;
  readonly crashReportDsn: string | null;
  readonly crashReportTunnel: string | null;
  readonly analyticsKey: string | null;
  readonly analyticsHost: string | null;
  readonly crashReportsAvailable: boolean;
  readonly usageStatisticsAvailable: boolean;
}

const CRASH_REPORT_DSN =
  /^https:\/\/[0-9a-f]{16,64}@[A-Za-z0-9.-]+(?::\d{1,5})?\/(?:[A-Za-z0-9_-]+\/)*\d{1,20}$/;
const ANALYTICS_KEY = /^phc_[A-Za-z0-9]{16,80}$/;

/** Null for an address that reports must not be trusted to. */
export function normalizeTelemetryHost(value: unknown): string | null {
  const address = typeof value === 'string' ? value.trim() : '';
  return address ? trustedAddress(address) : null;
}

export function resolveTelemetryConfig({
  env = process.env,
  bundledEnv = {},
}: {
  env?: Environment;
  bundledEnv?: Environment;
} = {}): TelemetryConfig {
  const read = (suffix: string) =>
    (readBrandEnv(suffix, env) ?? readBrandEnv(suffix, bundledEnv) ?? '').trim();
  const host = normalizeTelemetryHost(read('TELEMETRY_HOST'));
  const usable = (value: string, form: RegExp) => (host !== null && form.test(value) ? value : null);
  const crashReportDsn = usable(read('CRASH_REPORT_DSN'), CRASH_REPORT_DSN);
  const analyticsKey = usable(read('ANALYTICS_KEY'), ANALYTICS_KEY);
  return {
    host,
    crashReportDsn,
    crashReportTunnel: crashReportDsn && `${host}/s`,
    analyticsKey,
    analyticsHost: analyticsKey && `${host}/p`,
    crashReportsAvailable: crashReportDsn !== null,
    usageStatisticsAvailable: analyticsKey !== null,
  };
}

export const loadTelemetryConfig = (): TelemetryConfig =>
  resolveTelemetryConfig({ bundledEnv: readBundledEnv(bundledEnvPaths()) });
