import type { TelemetryState } from '../bridge/applicationRecords.ts';

export const PRIVACY_URL = 'https://orvane.app/legal/privacy';
export const TERMS_URL = 'https://orvane.app/legal/terms';

/** What holds where nothing can be sent, and in a window until the service has answered. */
export const NO_TELEMETRY: Readonly<TelemetryState> = {
  crashReportsAvailable: false,
  usageStatisticsAvailable: false,
  crashReports: false,
  usageStatistics: false,
  privacyUrl: PRIVACY_URL,
};
