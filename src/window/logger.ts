/*
 * Sends this window's log lines to the service, after dropping those below the service's level.
 * The level is asked for on the first line and then remembered as a promise, until
 * `refreshLogLevel` forgets it. A line the service refuses goes to the window's console instead,
 * so a writer does not reject for that.
 */
import { LOG_LEVELS, type LogLevel, parseLogLevel } from '../shared/logger.ts';
import { bridge } from './bridge/index.ts';

/**
 * Holds the promise and not its value, so lines written while the question is still open share one
 * request.
 */
let serviceLevel: Promise<LogLevel> | undefined;
/**
 * An unknown level and a failed request both end as "info", which then stays until the next
 * refresh.
 */
const askLevel = (): Promise<LogLevel> =>
  bridge.getLogLevel().then(
    (level) => parseLogLevel(level) ?? 'info',
    () => 'info',
  );

/**
 * Error and anything above it use `console.error`. Absent details are left out, so no "undefined"
 * is printed.
 */
function printHere(level: LogLevel, message: string, meta: unknown, scope: string | undefined): void {
  const severe = LOG_LEVELS[level] >= LOG_LEVELS.error;
  const print = severe ? console.error : level === 'warn' ? console.warn : console.log;
  const line = `[${level.toUpperCase()}]${scope ? `[${scope}]` : ''} ${message}`;
  print(...(meta === undefined ? [line] : [line, meta]));
}

const writer =
  (level: LogLevel) =>
  async (value: unknown, meta?: unknown, area?: unknown): Promise<void> => {
    serviceLevel ??= askLevel();
    // A dropped line ends before its value is turned into text.
    if (LOG_LEVELS[level] < LOG_LEVELS[await serviceLevel]) return;
    const message = String(value);
    // An area that is not a string is ignored, and the line goes out without a scope.
    const scope = typeof area === 'string' ? area : undefined;
    await bridge
      .log({ level, message, meta, scope, source: 'renderer' })
      .catch(() => printHere(level, message, meta, scope));
  };

const debug = writer('debug');

/** This window's lines in the service's log. Each takes a message, details and the area it is about. */
export const logger = {
  trace: writer('trace'),
  debug,
  info: writer('info'),
  warn: writer('warn'),
  error: writer('error'),
  fatal: writer('fatal'),
  logReasoning: (stage: string, details?: unknown) => debug(stage, details, 'reasoning'),
  /** The next line asks the service for its level again. */
  refreshLogLevel(): void {
    serviceLevel = undefined;
  },
};
