import { i18n } from '../i18n.ts';

/** "2.7 GB", "2,7 Go" or "2,7 ГБ", with so many decimals. */
const inUnit = (unit: 'megabyte' | 'gigabyte', amount: number, most = 0, least = most): string =>
  amount.toLocaleString(i18n.language, {
    style: 'unit',
    unit,
    useGrouping: false,
    minimumFractionDigits: least,
    maximumFractionDigits: most,
  });

/** A size of the registry, such as "0.73GB", as it is shown. Any other text stays as it is. */
export function formatModelSize(size: string): string {
  const [, number, unit] = /^\s*([\d.]+)\s*(MB|GB)\s*$/i.exec(size) ?? [];
  const megabytes = Number(number) * (unit?.toUpperCase() === 'GB' ? 1000 : 1);
  if (Number.isNaN(megabytes)) return size;
  if (megabytes < 1000) return inUnit('megabyte', megabytes);
  const gigabytes = megabytes / 1000;
  return inUnit('gigabyte', gigabytes, gigabytes < 10 ? 2 : 1, 0);
}

/** In units of a thousand, as downloads are counted. */
export function formatDecimalSize(bytes: number): string {
  const megabytes = bytes / 1e6;
  if (megabytes < 1000) return inUnit('megabyte', megabytes);
  const gigabytes = megabytes / 1000;
  return inUnit('gigabyte', gigabytes, gigabytes < 10 ? 1 : 0);
}

export const sizeOrFallback = (bytes: number | null | undefined, fallback = ''): string =>
  bytes ? formatDecimalSize(bytes) : fallback;

/** What has arrived of a download whose size nobody knows. */
export const formatDownloadedBytes = (bytes: number): string =>
  bytes < 1e9 ? inUnit('megabyte', bytes / 1e6, 1) : inUnit('gigabyte', bytes / 1e9, 2);

/** A remaining time, coarse enough to stand still while it is read. */
export function roundEtaUnit(seconds: number): { unit: 's' | 'min'; value: number } {
  const rounded = Math.max(5, Math.round(seconds / 5) * 5);
  return rounded < 60 ? { unit: 's', value: rounded } : { unit: 'min', value: Math.round(rounded / 60) };
}
