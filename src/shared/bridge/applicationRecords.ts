import type { IpcResult } from '../ipcResult.ts';

export type UpdateStatus =
  'idle' | 'unsupported' | 'checking' | 'up-to-date' | 'available' | 'downloading' | 'ready' | 'error';

export interface UpdateState {
  status: UpdateStatus;
  supported: boolean;
  unsupportedReason: 'development' | 'package-manager' | 'no-feed' | null;
  currentVersion: string | null;
  /** Found or downloaded. */
  version: string | null;
  percent: number | null;
  errorDuring: 'check' | 'download' | null;
  autoInstall: boolean;
  /** The restart waits until nothing records or dictates. */
  restartPending: boolean;
  lastCheckedAt: number | null;
}

export interface UpdateRestartResult {
  result: 'installed' | 'deferred' | 'pending' | 'not-ready';
  state: UpdateState;
}

/** Why nothing can be stored now: no room, another program holds the database, or it takes no writes for good. */
export type StorageTrouble = 'disk-full' | 'locked' | 'damaged' | 'unwritable';

/** Carries no identifier and no configuration. */
export interface TelemetryState {
  crashReportsAvailable: boolean;
  usageStatisticsAvailable: boolean;
  crashReports: boolean;
  usageStatistics: boolean;
}

export interface TelemetryConsentPatch {
  crashReports?: boolean;
  usageStatistics?: boolean;
}

/** An error of a page on its way into a crash report. */
export interface WindowError {
  name: string;
  message: string;
  stack: string;
  /** The view went on without what failed. */
  handled: boolean;
}

/** The entry that makes the command-line tool a server for assistant applications. */
export interface McpConfig {
  mcpServers: { orvane: { command: string; args: string[]; env?: Record<string, string> } };
}

export interface CliInstallStatus {
  platform: string;
  supported: boolean;
  installed: boolean;
  /** It came with the system's package, and goes with it. */
  packaged: boolean;
  /** The command is ours but belongs to another build. */
  stale: boolean;
  /** Another program's file sits where the command goes. */
  conflict: boolean;
  target: string;
  dir: string;
  launcher: string;
  onPath: boolean;
  /** The line that puts `dir` on the path, and the start-up file it goes in. */
  pathHint: { line: string; file: string } | null;
  mcpConfig: McpConfig;
}

export interface CliInstallResult {
  success: boolean;
  status: CliInstallStatus | null;
  /** "unsupported", "conflict", "path_unreadable", "path_write_failed", "failed", or that of a file operation. */
  code?: string;
  error?: string;
}

export interface AppVersionResult {
  version: string;
}

export interface AcknowledgedComponent {
  name: string;
  version: string | null;
  license: string;
  url: string | null;
  /** Key into the licence texts. */
  textId: string | null;
  noticeTextIds?: string[];
  sourceUrl?: string;
  usedFor?: string;
}

export interface AcknowledgementsResult {
  available: boolean;
  license?: string;
  /** A license of null is the one that the model's card names. */
  models?: { rows: Array<{ model: string; authors: string; license: string | null }>; text: string };
  bundled?: AcknowledgedComponent[];
  packages?: AcknowledgedComponent[];
  texts?: Record<string, string>;
  chromiumLicenseAvailable?: boolean;
}

export interface CleanupResult {
  success: boolean;
  message: string;
  errors?: string[];
}

export interface LogEntry {
  level: string;
  message: string;
  meta?: unknown;
  scope?: string;
  source?: string;
}

export interface DebugState {
  enabled: boolean;
  logPath: string | null;
  logLevel: string;
}

export interface DebugLoggingResult extends IpcResult {
  enabled?: boolean;
  logPath?: string | null;
}
