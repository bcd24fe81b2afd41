/*
 * Connects the logger to the hub: windows can add lines, ask for the log's state, switch debug
 * logging and open the logs folder. A switch takes three steps in order: the settings file, the
 * environment record, then the logger, which reads that record again. When the edit or the opening
 * throws, the error is logged and answered as a failure.
 */
import { join } from 'node:path';
import { logMembers } from '../../../shared/bridge/application.ts';
import type { EnvironmentFile } from '../environment/environmentFile.ts';
import { LOG_LEVEL_KEY } from '../environment/persistedKeys.ts';
import type { Hub } from '../hub/hub.ts';
import { toIpcFailure } from '../hub/ipcFailure.ts';
import type { DebugLogger } from './debugLogger.ts';

interface LogChannelNeeds {
  userData: string;
  logger: DebugLogger;
  settingsFile: EnvironmentFile;
  openPath(path: string): Promise<boolean>;
  /**
   * Has to be the record that the logger reads, or its refresh finds no change. Both fall back to
   * `process.env`.
   */
  env?: Record<string, string | undefined>;
}

/** Changes the one line that sets the level. Only turning debug on adds it where there is none. */
export function withDebugLogging(text: string, on: boolean): string {
  const lines = text.split('\n');
  const line = `${LOG_LEVEL_KEY}=${on ? 'debug' : 'info'}`;
  // Blanks before the key are accepted, but a line that is commented out starts with `#` and does
  // not match.
  const index = lines.findIndex((candidate) => candidate.trim().startsWith(`${LOG_LEVEL_KEY}=`));
  if (index >= 0) lines[index] = line;
  else if (on) {
    // 'A=1' gets an empty line pushed here; 'A=1\n' already splits into 'A=1' and ''. Both
    // therefore show one blank line before the comment.
    if (lines.at(-1) !== '') lines.push('');
    lines.push('# Debug logging setting', line);
  }
  return lines.join('\n');
}

/** What the settings offer for a problem report, and the lines that windows log. */
export function registerLogChannels(hub: Hub, needs: LogChannelNeeds): void {
  const { userData, logger, settingsFile, openPath, env = process.env } = needs;
  hub.handle(logMembers, {
    getLogLevel: () => logger.getLevel(),
    log: (_window, entry) => {
      logger.logEntry(entry);
      return { success: true };
    },
    getDebugState: () => ({
      enabled: logger.isEnabled(),
      logPath: logger.getLogPath(),
      logLevel: logger.getLevel(),
    }),
    setDebugLogging: async (_window, enabled) => {
      try {
        // Comes first, so that a failed edit leaves the environment and the running level as they
        // were.
        await settingsFile.edit((text) => withDebugLogging(text ?? '', enabled));
        env[LOG_LEVEL_KEY] = enabled ? 'debug' : 'info';
        logger.refreshLogLevel();
        // Answers the state reached, not the one asked for: a `--log-level` argument outranks the
        // environment, so the two can differ.
        return { success: true, enabled: logger.isEnabled(), logPath: logger.getLogPath() };
      } catch (error) {
        logger.error('Failed to set debug logging:', error);
        return toIpcFailure(error);
      }
    },
    openLogsFolder: async () => {
      const folder = join(userData, 'logs');
      try {
        const opened = await openPath(folder);
        return opened ? { success: true } : { success: false, error: `Could not open ${folder}` };
      } catch (error) {
        logger.error('Failed to open logs folder:', error);
        return toIpcFailure(error);
      }
    },
  });
}
