import { type Environment, readBrandEnv } from '../../../shared/brand.ts';
import type { LogLevel } from '../../../shared/logger.ts';

export const LOG_LEVELS = {
  trace: 10,
  debug: 20,
  info: 30,
  warn: 40,
  error: 50,
  fatal: 60,
} as const satisfies Record<LogLevel, number>;

export function parseLogLevel(name: unknown): LogLevel | undefined {
  const level = String(name ?? '').toLowerCase();
  return Object.hasOwn(LOG_LEVELS, level) ? (level as LogLevel) : undefined;
}

/** The first `--log-level` that carries a value decides, even when that value names no level. */
function levelArgument(argv: readonly string[]): string | undefined {
  for (const [index, argument] of argv.entries()) {
    const value = argument === '--log-level' ? argv[index + 1] : argument.match(/^--log-level=([^=]*)/)?.[1];
    if (value) return value;
  }
  return undefined;
}

export function resolveLogLevel(argv: readonly string[], env: Environment): LogLevel {
  return (
    parseLogLevel(levelArgument(argv)) ??
    parseLogLevel(readBrandEnv('LOG_LEVEL', env) ?? env.LOG_LEVEL) ??
    'info'
  );
}
