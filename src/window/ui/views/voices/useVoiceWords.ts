/*
 * Binds the formatters to the current language and locale, so that components pass bare values.
 */
import { useTranslation } from 'react-i18next';
import { formatCount, formatDurationShort } from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { meetingDateRange } from '../../../voices/voiceTexts.ts';

/** How the Voices page writes numbers, times and meetings. */
export function useVoiceWords() {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const number = (value: number) => formatCount(value, locale);
  return {
    t,
    number,
    // The raw count selects the plural form, and the formatted one is what gets printed.
    counted: (count: number) => ({ count, formatted: number(count) }),
    list: (entries: string[]) => new Intl.ListFormat(locale).format(entries),
    // The formatter takes milliseconds: 90 seconds go in as 90000.
    duration: (seconds: number) => formatDurationShort(seconds * 1000, t, locale),
    // A single date stands for both ends of the range.
    dates: (first: string | null, last = first) => meetingDateRange(first, last, locale, t),
    titleOf: ({ noteTitle }: { noteTitle: string }) => noteTitle || t('voices.untitled'),
  };
}
