let zone: string | undefined;

/**
 * Where the user is now. A format keeps the zone in which it was made, and the user travels. To ask takes a browser as long as
 * to make a format, so a whole list asks once.
 */
export function timeZone(): string {
  if (zone === undefined) {
    zone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
    queueMicrotask(() => {
      zone = undefined;
    });
  }
  return zone;
}
