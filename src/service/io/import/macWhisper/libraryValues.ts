// Another program wrote these values, so each may be of any type.
import { isNumber, textOf } from '../../../../shared/looseJson.ts';
import { parseDbTimestamp } from '../../../../shared/storage/dbTimestamp.ts';
import { storedTimeOf } from '../importIdentity.ts';

const DATE = /^\d{4}-\d\d-\d\d[ T]\d\d:\d\d:\d\d(\.\d{1,6})?Z?$/;
const DEFAULT_NAMES = ['meeting', 'new recording', 'voice memo', 'call recording', 'untitled', 'recording'];
const LONGEST_TITLE = 200;

export const finiteOr = (value: unknown, otherwise: number): number => (isNumber(value) ? value : otherwise);
export const secondsOf = (value: unknown): number => Math.max(0, finiteOr(value, 0));
export const collapsed = (value: unknown): string => textOf(value).replace(/\s+/g, ' ').trim();

/** Epoch milliseconds. */
export function parseGrdbDate(value: unknown): number | null {
  const text = textOf(value).trim();
  return (DATE.test(text) ? parseDbTimestamp(text)?.getTime() : null) ?? null;
}

export const isDate = (epochMs: number): boolean => storedTimeOf(epochMs) !== null;

/** Empty for a row without one. */
export const hexId = (value: unknown): string =>
  value instanceof Uint8Array || typeof value === 'string'
    ? Buffer.from(value).toString('hex').toUpperCase()
    : '';

/** Null for a name that the application gave by itself. */
export function cleanTitle(value: unknown): string | null {
  const title = collapsed(value);
  return title === '' || DEFAULT_NAMES.includes(title.toLowerCase()) ? null : title.slice(0, LONGEST_TITLE);
}
