/** Two spellings of one word, or of one trigger, are one entry. */
export const entryKey = (text: string): string => text.toLowerCase();

/** A file of an earlier version may hold an entry more than once. The first row of a key stands for it. */
export function rowsByKey<Row>(
  rows: readonly Row[],
  textOf: (row: Row) => string,
): Map<string, [Row, ...Row[]]> {
  const byKey = new Map<string, [Row, ...Row[]]>();
  for (const row of rows) {
    const key = entryKey(textOf(row));
    const others = byKey.get(key);
    if (others) others.push(row);
    else byKey.set(key, [row]);
  }
  return byKey;
}
