import { i18n } from '../../../settings/i18n.ts';

const BYTE_UNITS = ['Bytes', 'KB', 'MB', 'GB', 'TB', 'PB', 'EB', 'ZB', 'YB'];

/** "1.5 KB", or "1,5 KB" in German, with at most so many decimals. */
export function formatBytes(bytes: number, decimals = 2): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 Bytes';
  const step = Math.min(Math.max(Math.floor(Math.log(bytes) / Math.log(1024)), 0), BYTE_UNITS.length - 1);
  const format = { maximumFractionDigits: decimals, useGrouping: false };
  return `${(bytes / 1024 ** step).toLocaleString(i18n.language, format)} ${BYTE_UNITS[step]}`;
}

/** "03:05". Hours stay minutes. */
export function formatMmSs(seconds: number): string {
  const whole = Number.isFinite(seconds) && seconds > 0 ? Math.floor(seconds) : 0;
  return [Math.floor(whole / 60), whole % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

/** An amount of cents as money. A code that names no currency means dollars. */
export function formatAmount(cents: number, currency = ''): string {
  const amount = Number.isFinite(cents) ? cents / 100 : 0;
  const format = (code: string) => amount.toLocaleString(undefined, { style: 'currency', currency: code });
  try {
    return format(currency.trim().toUpperCase() || 'USD');
  } catch {
    return format('USD');
  }
}
