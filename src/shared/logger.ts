export type LogLevel = 'trace' | 'debug' | 'info' | 'warn' | 'error' | 'fatal';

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
