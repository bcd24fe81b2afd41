export const LOG_LEVELS = {
  trace: 10,
  debug: 20,
  info: 30,
  warn: 40,
  error: 50,
  fatal: 60,
} as const;
export type LogLevel = keyof typeof LOG_LEVELS;

export function parseLogLevel(name: unknown): LogLevel | undefined {
  const level = String(name ?? '').toLowerCase();
  return Object.hasOwn(LOG_LEVELS, level) ? (level as LogLevel) : undefined;
}

type WriteLine = (message: string, meta?: unknown, scope?: string, source?: string) => void;

/** What a part of the service needs of the log. Tests pass `silentLogger`. */
export interface Logger {
  trace: WriteLine;
  debug: WriteLine;
  info: WriteLine;
  warn: WriteLine;
  /** Joins all values into one text. */
  error(...values: unknown[]): void;
  fatal(...values: unknown[]): void;
}

const nothing = () => undefined;
export const silentLogger: Logger = {
  trace: nothing,
  debug: nothing,
  info: nothing,
  warn: nothing,
  error: nothing,
  fatal: nothing,
};

/** For work that nobody asked for, such as a download in the background: a machine without a network is no error. */
export function quietLogger(logger: Logger): Logger {
  const debug = (message: unknown, facts?: unknown) => logger.debug(String(message), facts);
  return { trace: debug, debug, info: debug, warn: debug, error: debug, fatal: debug };
}
