/*
 * Declares, group by group, the application-wide calls and notices of the bridge. The type given
 * to each helper carries the contract: arguments and answer for a `request`, arguments alone for a
 * `send`, the payload for a `push`. The record shapes come from `applicationRecords.ts`, and no
 * behaviour is implemented here.
 */
import type { IpcResult } from '../ipcResult.ts';
import type { Platform } from '../platform.ts';
import type { UiLanguage } from '../uiLanguage.ts';
import type {
  AcknowledgementsResult,
  AppVersionResult,
  CleanupResult,
  CliInstallResult,
  CliInstallStatus,
  DebugLoggingResult,
  DebugState,
  LogEntry,
  StorageTrouble,
  TelemetryConsentPatch,
  TelemetryState,
  UpdateRestartResult,
  UpdateState,
  WindowError,
} from './applicationRecords.ts';
import { local, push, request, send } from './member.ts';

export const applicationMembers = {
  getPlatform: local<() => Platform>(),
  /** Erases all local data. */
  cleanupApp: request<() => CleanupResult>(),
  relaunchApp: request<() => void>(),
  quitApp: request<() => void>(),
  getAppVersion: request<() => AppVersionResult>(),
  openExternal: request<(url: string) => IpcResult>(),
  /** The browser had ended by itself. */
  onStartedAgain: push<Record<string, never>>(),
  /** What this window has just wanted to store was not, and why. */
  onStorageTrouble: push<{ trouble: StorageTrouble; databasePath: string }>(),
};

/**
 * These two spell out their channel, as `log` does below, so renaming a member leaves its channel
 * string as it was.
 */
export const acknowledgementMembers = {
  getAcknowledgements: request<() => AcknowledgementsResult>({ channel: 'acknowledgements-get' }),
  openChromiumLicenses: request<() => IpcResult>({ channel: 'acknowledgements-open-chromium' }),
};

/** The command-line tool on the user's path. */
export const cliInstallerMembers = {
  cliInstallStatus: request<() => CliInstallStatus>(),
  cliInstall: request<() => CliInstallResult>(),
  cliUninstall: request<() => CliInstallResult>(),
  cliCopyMcpConfig: request<() => { success: boolean; config: string }>(),
};

/**
 * Both fields of the consent patch are optional, so one choice can change without naming the
 * other, and the answer is the whole state. For `telemetryTrack`, `pack` lists the argument names
 * in the order of the tuple.
 */
export const telemetryMembers = {
  telemetryGetState: request<() => TelemetryState>(),
  telemetrySetConsent: request<(patch: TelemetryConsentPatch) => TelemetryState>(),
  telemetryResetInstallId: request<() => TelemetryState>(),
  telemetryTrack: send<[event: string, properties: Record<string, string | boolean>]>({
    pack: ['event', 'properties'],
  }),
  reportWindowError: send<[error: WindowError]>(),
  onTelemetryStateChanged: push<TelemetryState>(),
};

/**
 * The push carries the same `UpdateState` that most requests answer, so a page can replace its
 * copy from either. `updatesRestart` wraps that state with a `result`, because a restart may also
 * be deferred, pending or not ready.
 */
export const updateMembers = {
  updatesGetState: request<() => UpdateState>(),
  updatesCheck: request<() => UpdateState>(),
  updatesDownload: request<() => UpdateState>(),
  updatesSetAutoInstall: request<(enabled: boolean) => UpdateState>(),
  updatesRestart: request<() => UpdateRestartResult>(),
  onUpdatesStateChanged: push<UpdateState>(),
};

/**
 * Both setters accept any string but answer a `UiLanguage`, so the answer tells which language
 * holds, not the argument.
 */
export const uiLanguageMembers = {
  /** Empty when none was ever stored. */
  getUiLanguage: request<() => UiLanguage | ''>(),
  /** Stores the language without switching the service's own texts. */
  saveUiLanguage: request<(language: string) => { success: boolean; language: UiLanguage }>(),
  /** Stores it and switches them. */
  setUiLanguage: request<(language: string) => { success: boolean; language: UiLanguage }>(),
};

/**
 * `log` has no failure in its answer type, whereas switching debug logging can fail and then may
 * lack `enabled` and `logPath`.
 */
export const logMembers = {
  getLogLevel: request<() => string>(),
  log: request<(entry: LogEntry) => { success: true }>({ channel: 'app-log' }),
  getDebugState: request<() => DebugState>(),
  setDebugLogging: request<(enabled: boolean) => DebugLoggingResult>(),
  openLogsFolder: request<() => IpcResult>(),
};
