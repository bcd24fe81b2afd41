import { createWriteStream, mkdirSync, type WriteStream } from 'node:fs';
import { join } from 'node:path';
import { inspect } from 'node:util';
import type { Environment } from '../../../shared/brand.ts';
import { LOG_LEVELS, type Logger, type LogLevel, parseLogLevel } from '../../../shared/logger.ts';
import { isPackaged } from '../processes/applicationFolders.ts';
import { describeFFmpeg } from './debugRecords.ts';
import { resolveLogLevel } from './logLevel.ts';
import { formatArgs, formatLine, type LogLine, tagsOf } from './logText.ts';

type Output = Pick<Console, 'log' | 'warn' | 'error'>;

interface DebugLoggerOptions {
  argv?: readonly string[];
  env?: Environment;
  /** Null keeps the console silent. */
  console?: Output | null;
}

/** Where the debug file goes, and what its first lines say about this system. */
interface LogFolder {
  userData: string;
  system: Record<string, unknown>;
  /** Places of the ffmpeg program that comes with the application. */
  bundledFFmpeg?(): readonly string[];
}

/** A packaged Windows build may have inherited the standard handles of the shell that started it. */
export const hasConsole = (platform: string, packaged: boolean, argv: readonly string[]): boolean =>
  platform !== 'win32' || !packaged || argv.includes('--console-logs');

const onOneLine = (meta: unknown): string =>
  typeof meta === 'string' ? meta : inspect(meta, { breakLength: Number.POSITIVE_INFINITY, compact: true });

/** Writes to the console and, from the level debug on, to a file that a user can attach to a report. */
export class DebugLogger implements Logger {
  readonly #argv: readonly string[];
  readonly #env: Environment;
  readonly #console: Output | null;
  #level: LogLevel;
  #folder: LogFolder | null = null;
  #logStream: WriteStream | null = null;
  #fileLoggingPending: boolean;

  constructor({
    argv = process.argv.slice(2),
    env = process.env,
    console: output = console,
  }: DebugLoggerOptions = {}) {
    this.#argv = argv;
    this.#env = env;
    this.#console = output;
    this.#level = resolveLogLevel(argv, env);
    this.#fileLoggingPending = this.isEnabled();
  }

  trace(message: string, meta?: unknown, scope?: string, source?: string): void {
    this.#write({ level: 'trace', message, meta, scope, source });
  }
  debug(message: string, meta?: unknown, scope?: string, source?: string): void {
    this.#write({ level: 'debug', message, meta, scope, source });
  }
  info(message: string, meta?: unknown, scope?: string, source?: string): void {
    this.#write({ level: 'info', message, meta, scope, source });
  }
  warn(message: string, meta?: unknown, scope?: string, source?: string): void {
    this.#write({ level: 'warn', message, meta, scope, source });
  }
  error(...values: unknown[]): void {
    this.#write({ level: 'error', message: `ERROR: ${formatArgs(values)}` });
  }
  fatal(...values: unknown[]): void {
    this.#write({ level: 'fatal', message: `FATAL: ${formatArgs(values)}` });
  }
  log(...values: unknown[]): void {
    this.#write({ level: 'debug', message: formatArgs(values) });
  }
  logReasoning(stage: string, details?: unknown): void {
    this.debug(stage, details, 'reasoning');
  }

  logFFmpegDebug(context: string, path?: string, further?: Record<string, unknown>): void {
    if (!this.isEnabled()) return;
    this.debug(
      `FFmpeg Debug - ${context}`,
      describeFFmpeg(context, path, this.#folder?.bundledFFmpeg?.() ?? [], further),
      'ffmpeg',
    );
  }

  /** A line that a window hands over; anything but a record is dropped. */
  logEntry(entry: unknown): void {
    if (typeof entry !== 'object' || entry === null) return;
    const { level, message, meta, scope, source } = entry as Record<string, unknown>;
    this.#write({
      level: parseLogLevel(level) ?? 'info',
      message: String(message ?? ''),
      meta,
      scope: scope ? String(scope) : undefined,
      source: String(source || 'renderer'),
    });
  }

  getLevel(): LogLevel {
    return this.#level;
  }
  /** Whether debug lines are written. */
  isEnabled(): boolean {
    return LOG_LEVELS[this.#level] <= LOG_LEVELS.debug;
  }
  getLogPath(): string | null {
    return (this.#logStream?.path as string | undefined) ?? null;
  }

  /** From now on a debug file may be opened. Until then no folder of the user is touched. */
  writeBelow(folder: LogFolder): void {
    this.#folder = folder;
    this.ensureFileLogging();
  }

  ensureFileLogging(): void {
    if (this.#fileLoggingPending) this.#initializeFileLogging();
  }

  /** Takes up a level that the settings file has brought since the last look. */
  refreshLogLevel(): void {
    const level = resolveLogLevel(this.#argv, this.#env);
    if (level === this.#level) return;
    this.#level = level;
    this.#fileLoggingPending = this.isEnabled() && !this.#logStream;
    this.ensureFileLogging();
  }

  /** Settles when all lines so far have reached the file. */
  flush(): Promise<void> {
    const file = this.#logStream;
    return new Promise((resolve) => {
      if (file?.writable) file.write('', () => resolve());
      else resolve();
    });
  }

  #write(line: LogLine): void {
    if (LOG_LEVELS[line.level] < LOG_LEVELS[this.#level]) return;
    this.ensureFileLogging();
    this.#print(line);
    this.#logStream?.write(formatLine(line, new Date()));
  }

  #print(line: LogLine): void {
    if (!this.#console) return;
    const text = `${tagsOf(line)} ${line.message}`;
    const print =
      LOG_LEVELS[line.level] >= LOG_LEVELS.error
        ? this.#console.error
        : line.level === 'warn'
          ? this.#console.warn
          : this.#console.log;
    // The message is data, so that a "%s" in it prints as it is.
    if (line.meta === undefined) print('%s', text);
    else print('%s %s', text, onOneLine(line.meta));
  }

  #initializeFileLogging(): void {
    if (this.#logStream || !this.#folder) return;
    this.#fileLoggingPending = false;
    const { userData, system } = this.#folder;
    try {
      const folder = join(userData, 'logs');
      mkdirSync(folder, { recursive: true });
      const path = join(folder, `debug-${new Date().toISOString().replace(/[:.]/g, '-')}.log`);
      this.#logStream = createWriteStream(path, { flags: 'a' }).on('error', (error) =>
        this.#giveUpFile(error),
      );
      this.debug('Debug logging enabled', { logFile: path });
      this.info('System Info', system);
    } catch (error) {
      this.#giveUpFile(error);
    }
  }

  /** A full disk or a folder that cannot be written leaves the console. */
  #giveUpFile(error: unknown): void {
    this.#logStream = null;
    console.error('Failed to initialize debug logging:', error);
  }
}

export const debugLogger = new DebugLogger({
  console: hasConsole(process.platform, isPackaged(), process.argv) ? console : null,
});
