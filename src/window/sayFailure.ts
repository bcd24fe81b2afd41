import type { Failure } from '../shared/codedError.ts';
import { isRecord } from '../shared/looseJson.ts';
import type { Translate } from '../shared/translate.ts';

const isFailure = (value: unknown): value is Failure => isRecord(value) && typeof value.message === 'string';

/** A failure in the user's language, with those that its text names, or else in its own words. */
export function sayFailure(
  { message, messageKey, messageParams = {} }: Omit<Failure, 'code'>,
  t: Translate,
): string {
  if (!messageKey) return message;
  const values = Object.entries(messageParams).map(([name, value]) => [
    name,
    isFailure(value) ? sayFailure(value, t) : value,
  ]);
  // A failure that a sentence ends with may bring its own full stop
  return t(messageKey, Object.fromEntries(values)).replace(/(?<!\.)\.\.(?!\.)|。。/g, ([stop]) => stop ?? '');
}
