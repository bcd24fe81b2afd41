export interface Figure {
  name: string;
  unit: 'ms' | 'MB' | '%' | 'times' | 'words' | 'texts';
  /** The most that it should be. None for what is only there to be compared with. */
  aim?: number;
  /** One for each run. */
  values: readonly number[];
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  const middle = (sorted.length - 1) / 2;
  return ((sorted[Math.floor(middle)] ?? Number.NaN) + (sorted[Math.ceil(middle)] ?? Number.NaN)) / 2;
}

const row = (name: string, measured: string, aim: string) =>
  `${name.padEnd(50)}${measured.padStart(10)}${aim.padStart(10)}`;

export const heading = row('', 'median', 'aim');

export function lineOf({ name, unit, aim, values }: Figure): string {
  const measured = median(values);
  const digits = unit === 'times' ? 2 : measured < 10 ? 1 : 0;
  const line = row(name, `${measured.toFixed(digits)} ${unit}`, aim === undefined ? '' : `${aim} ${unit}`);
  return aim !== undefined && measured > aim ? `${line}  missed` : line;
}
