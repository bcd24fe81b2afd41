import type { NoteCursor } from '../../shared/bridge/noteRecords.ts';
import { fieldsOf, parseJson, textOf } from '../../shared/looseJson.ts';

// What comes from a window, or from a text column, can be anything.

/** A record of keys and values, as JSON knows them. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** Without the blanks around it; empty for anything but text. */
export const trimmed = (value: unknown): string => textOf(value).trim();

/** Empty when the text holds anything else. */
export const parseJsonObject = (text: string | null | undefined): Record<string, unknown> =>
  fieldsOf(parseJson(text ?? ''));

export const positiveIdOrNull = (value: unknown): number | null =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : null;

const MAX_CURSOR_TIME_LENGTH = 32;

/** Null starts the list from the top. */
export function sanitizeNoteCursor(cursor: unknown): NoteCursor | null {
  if (!isPlainObject(cursor)) return null;
  const { when, id } = cursor;
  if (typeof when !== 'string' || when.length > MAX_CURSOR_TIME_LENGTH || !Number.isSafeInteger(id))
    return null;
  return { when, id: id as number };
}
