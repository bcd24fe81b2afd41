/** What is left of a download, from seconds. */
export function formatETA(seconds: number): string {
  const whole = Math.round(seconds);
  return seconds < 60 ? `${whole}s` : `${Math.floor(whole / 60)}m ${whole % 60}s`;
}
