import { readFileSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import { fieldsOf, isText, parseJson } from '../../../shared/looseJson.ts';

/** Provider keys that no keychain has sealed, by their names. */
export type HandedKeys = Readonly<Record<string, string>>;

/** Tells the process that takes this one's place that they come on its standard input, which nobody else reads. */
export const HANDED_KEYS_FLAG = '--keys-on-stdin';

export function readHandedKeys(argv: readonly string[]): HandedKeys {
  if (!argv.includes(HANDED_KEYS_FLAG)) return {};
  const given = fieldsOf(parseJson(attempt(() => readFileSync(0, 'utf8'), '')));
  return Object.fromEntries(
    Object.entries(given).filter((entry): entry is [string, string] => isText(entry[1])),
  );
}
