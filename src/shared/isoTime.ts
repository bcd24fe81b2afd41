export const isoUtc = (ms: number): string => new Date(ms).toISOString().replace('.000Z', 'Z');

/** The wall time of this machine with its offset. Null for a time that no date has. */
export function isoLocal(ms: number | null): string | null {
  const east = -new Date(ms ?? Number.NaN).getTimezoneOffset();
  if (ms === null || Number.isNaN(east)) return null;
  const offset = new Date(Math.abs(east) * 60_000).toISOString().slice(11, 16);
  return isoUtc(ms + east * 60_000).replace('Z', `${east < 0 ? '-' : '+'}${offset}`);
}
