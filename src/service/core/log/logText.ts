/*
 * Turns log values and records into text. `formatArgs` joins loose values into one message, while
 * `formatLine` sets time, tags, message and meta together. Both pass objects to `asJson`, which
 * first copies an error's fields into a plain object, since JSON would leave out its name and
 * message.
 */
import type { LogLevel } from '../../../shared/logger.ts';

/** An error's own fields may replace the common ones. */
const plain = (value: unknown): unknown =>
  value instanceof Error
    ? {
        name: value.name,
        message: value.message,
        ...('code' in value && { code: value.code }),
        ...(value.stack && { stack: value.stack }),
        ...(value as object),
      }
    : value;

function asJson(value: unknown): string {
  try {
    // Gives undefined for a lone function and throws on a cycle or a BigInt; in each case `String`
    // takes over.
    return JSON.stringify(plain(value), null, 2) ?? String(value);
  } catch {
    return String(value);
  }
}

export const formatArgs = (values: readonly unknown[]): string =>
  values
    .map((value) => (typeof value === 'object' && value !== null ? asJson(value) : String(value)))
    .join(' ');

export interface LogLine {
  level: LogLevel;
  message: string;
  meta?: unknown;
  scope?: string;
  source?: string;
}

export function tagsOf({ level, scope, source }: LogLine): string {
  // A missing or empty part leaves no brackets: warn with the scope audio gives `[WARN][audio]`.
  return [level.toUpperCase(), scope, source]
    .filter(Boolean)
    .map((tag) => `[${tag}]`)
    .join('');
}

export function formatLine(line: LogLine, time: Date): string {
  const meta = line.meta === undefined || typeof line.meta === 'string' ? line.meta : asJson(line.meta);
  return `[${time.toISOString()}] ${tagsOf(line)} ${line.message}${meta ? ` ${meta}` : ''}\n`;
}
