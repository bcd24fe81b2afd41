import type { Bridge } from '../../../shared/bridge/index.ts';
import { isText, parseJson } from '../../../shared/looseJson.ts';

/** The text stored under a key, or null. */
export type ReadEntry = (key: string) => string | null;

/** One row of the settings table. */
export interface Setting<Value> {
  /** Undefined when the text means nothing here: the default then holds, for this setting alone. */
  read(stored: string): Value | undefined;
  write(value: Value): string;
  readonly fallback: Value | ((entry: ReadEntry) => Value);
  readonly meaning: string;
  /** Makes a value valid before it is kept. */
  readonly accept?: (value: Value) => Value;
  /** For a setting that the service goes by: it hears of each change, and at every start of what is stored. */
  readonly tell?: (service: Bridge, value: Value) => unknown;
  /** The service has stored it, too. Which of the two holds at a start is settled by `startupExchange`. */
  readonly isShared?: boolean;
  /** The warning when the service could not be told. */
  readonly untold?: string;
  /** Setting it to what it already is does nothing, so the service hears only of changes. */
  readonly onlyChanges?: boolean;
}

export type ValueOf<Row> = Row extends Setting<infer Value> ? Value : never;

type Fallback<Value> = Setting<Value>['fallback'];
type Extras<Value> = Partial<Omit<Setting<Value>, 'write' | 'meaning'>>;

export const text = (
  fallback: Fallback<string>,
  meaning: string,
  extras?: Extras<string>,
): Setting<string> => ({
  read: (stored) => stored,
  write: (value) => value,
  fallback,
  meaning,
  ...extras,
});

export const flag = (
  fallback: Fallback<boolean>,
  meaning: string,
  extras?: Extras<boolean>,
): Setting<boolean> => ({
  read: (stored) => (stored === 'true' ? true : stored === 'false' ? false : undefined),
  write: String,
  fallback,
  meaning,
  ...extras,
});

const numberRead =
  (parse: (stored: string) => number) =>
  (fallback: number, meaning: string, extras?: Extras<number>): Setting<number> => ({
    read(stored) {
      const value = parse(stored);
      return Number.isFinite(value) ? value : undefined;
    },
    write: String,
    fallback,
    meaning,
    ...extras,
  });

export const wholeNumber = numberRead((stored) => Number.parseInt(stored, 10));
export const realNumber = numberRead((stored) => (stored.trim() === '' ? Number.NaN : Number(stored)));

/** The first option is the default and stands in for any text that is no option. */
export const choice = <const Option extends string>(
  options: readonly [Option, ...Option[]],
  meaning: string,
  extras?: Extras<Option>,
): Setting<Option> => ({
  read: (stored) => options.find((option) => option === stored) ?? options[0],
  write: (value) => value,
  fallback: options[0],
  meaning,
  ...extras,
});

export const list = <Item>(
  isItem: (item: unknown) => item is Item,
  meaning: string,
  extras?: Extras<readonly Item[]>,
): Setting<readonly Item[]> => ({
  read(stored) {
    const items = parseJson(stored);
    return Array.isArray(items) ? items.filter(isItem) : undefined;
  },
  write: JSON.stringify,
  fallback: [],
  meaning,
  ...extras,
});

export const textMap = (meaning: string): Setting<Readonly<Record<string, string>>> => ({
  read(stored) {
    const map = parseJson(stored);
    if (typeof map !== 'object' || map === null || Array.isArray(map)) return undefined;
    return Object.fromEntries(Object.entries(map).filter(([, value]) => isText(value)));
  },
  write: JSON.stringify,
  fallback: {},
  meaning,
});
