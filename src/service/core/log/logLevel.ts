import { type Environment, readBrandEnv } from '../../../shared/brand.ts';
import { type LogLevel, parseLogLevel } from '../../../shared/logger.ts';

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
