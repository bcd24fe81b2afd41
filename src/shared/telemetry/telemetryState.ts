import type { TelemetryState } from '../bridge/applicationRecords.ts';

/** What holds where nothing can be sent, and in a window until the service has answered. */
export const NO_TELEMETRY: Readonly<TelemetryState> = {
  crashReportsAvailable: false,
  usageStatisticsAvailable: false,
  crashReports: false,
  usageStatistics: false,
};
