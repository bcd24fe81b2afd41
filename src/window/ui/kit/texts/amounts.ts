import { i18n } from '../../../settings/i18n.ts';

const BYTE_UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte', 'petabyte'];

/** "1.5 KB", or "1,5 ko" in French, with at most so many decimals. */
export function formatBytes(bytes: number, decimals = 2): string {
  const size = Number.isFinite(bytes) ? Math.max(bytes, 0) : 0;
  const step = Math.min(Math.floor(Math.log(Math.max(size, 1)) / Math.log(1024)), BYTE_UNITS.length - 1);
  const amount = (size / 1024 ** step).toLocaleString(i18n.language, {
    style: 'unit',
    unit: BYTE_UNITS[step],
    unitDisplay: step === 0 ? 'long' : 'short',
    maximumFractionDigits: decimals,
    useGrouping: false,
  });
  // A small k stands for a thousand
  return amount.replace('kB', 'KB');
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
