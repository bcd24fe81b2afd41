const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/;

/** The three numbers of a version, or null for any text that is not just that. */
function parseAppVersion(value: unknown): number[] | null {
  const parts = typeof value === 'string' ? VERSION.exec(value)?.slice(1).map(Number) : undefined;
  return parts?.every(Number.isSafeInteger) ? parts : null;
}

export const isCanonicalAppVersion = (value: unknown): boolean => parseAppVersion(value) !== null;

/** Negative when the first is older. A text that is no version is older than every version. */
export function compareAppVersions(first: string, second: string): number {
  const [one, other] = [parseAppVersion(first), parseAppVersion(second)];
  if (!one || !other) return Number(one !== null) - Number(other !== null);
  return one.map((part, index) => part - (other[index] ?? 0)).find((difference) => difference !== 0) ?? 0;
}
