/*
 * Draws the word count of a period as a point on a line marked with the lengths of books, under a
 * sentence about the book last passed and the next one. Everything comes from one `bookProgress`
 * result, and without one nothing is drawn. Positions are shares of the line, set as logical
 * insets so that the drawing turns round in right-to-left languages. The drawing is hidden from
 * screen readers, which get the sentence and the total as text.
 */
import { useTranslation } from 'react-i18next';
import type { InsightsDigest } from '../../../../shared/bridge/home.ts';
import {
  bookProgress,
  DAY_MS,
  formatCount,
  formatUnits,
  parseDayKey,
} from '../../../../shared/home/index.ts';
import { localDateKey } from '../../../../shared/insights/analytics.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { LiveDot } from '../../kit/page/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';

type Progress = NonNullable<ReturnType<typeof bookProgress>>;

/**
 * Turns a share of the line into a CSS length: 0.4567 becomes "45.7%".
 */
const percent = (position: number) => `${(position * 100).toFixed(1)}%`;
/**
 * The inset puts the start edge of an element on the point, and the shift by half its own width
 * centres it. Translation is physical, so it needs the opposite sign in right-to-left pages.
 */
const CENTRED = 'absolute -translate-x-1/2 rtl:translate-x-1/2';

/**
 * The order of the tests matters: no book passed yet, then none left to pass, then a passed book
 * without a known day. Only after these is the day compared with today.
 */
function sentenceOf({ last, next, passedOn }: Progress): string {
  if (!last) return 'insights.books.firstUp';
  if (!next) return 'insights.books.beyond';
  if (!passedOn) return 'insights.books.passed';
  return passedOn === localDateKey() ? 'insights.books.passedToday' : 'insights.books.passedOn';
}

function passedDayLabel(key: string, locale: string): string {
  const day = parseDayKey(key);
  // Rounding keeps a gap that is not a whole number of days right: 23 hours is 0.96 and counts as
  // 1. From 7 days on a weekday name could mean this week or the last, so the month and day are
  // shown instead.
  const daysAgo = Math.round((parseDayKey(localDateKey()).getTime() - day.getTime()) / DAY_MS);
  return day.toLocaleDateString(
    locale,
    daysAgo < 7 ? { weekday: 'long' } : { month: 'long', day: 'numeric' },
  );
}

export function BookProgressLine({ days }: Pick<InsightsDigest, 'days'>) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const progress = bookProgress(days);
  if (!progress) return null;
  const { total, position, last, next, passedOn, marks } = progress;
  // Translation keys hold titles without spaces or punctuation: "The Great Gatsby" is looked up as
  // "TheGreatGatsby".
  const localTitle = (title: string) => t(`insights.books.titles.${title.replace(/\W/g, '')}`);
  const nodes = {
    book: <i className="text-foreground">{last && localTitle(last.title)}</i>,
    next: <i className="text-foreground">{next && localTitle(next.title)}</i>,
    day: passedOn && passedDayLabel(passedOn, locale),
    left: next && formatUnits('words', next.words - total, t, locale),
  };
  // The dashed rest, the total and the dot all start from this point. Book marks are set from the
  // other end: a position of 0.75 gives an end inset of 25.0%, so the border falls on the book's
  // place and its title runs back from there.
  const here = { insetInlineStart: percent(position) };
  return (
    <div>
      <p className="font-display text-[17px] text-muted-foreground">
        <RichTranslation text={sentenceOf(progress)} nodes={nodes} />
      </p>
      <p className="sr-only">{formatUnits('words', total, t, locale)}</p>
      <div aria-hidden="true" className="relative mt-10 h-12 whitespace-nowrap kit-note">
        <span className="absolute start-0 border-foreground border-t" style={{ width: percent(position) }} />
        <span className="absolute end-0 border-border-hover border-t border-dashed" style={here} />
        {/* Two books can be nearly of one length, so neighbours take turns between two lines */}
        {marks.map(({ title, words, isPassed, ...mark }, index) => (
          <span
            key={title}
            className={`absolute -top-1 border-e pe-1.5 ${index % 2 ? 'pt-7' : 'pt-2.5'} ${isPassed ? 'border-foreground/60' : 'border-border-hover'}`}
            style={{ insetInlineEnd: percent(1 - mark.position) }}
          >
            <i>{localTitle(title)}</i> {words.toLocaleString(locale, { notation: 'compact' })}
          </span>
        ))}
        <b className={`-top-6 font-semibold text-foreground tabular-nums ${CENTRED}`} style={here}>
          {formatCount(total, locale)}
        </b>
        <span className={`-top-[3px] flex ${CENTRED}`} style={here}>
          <LiveDot className="bg-accent" />
        </span>
      </div>
    </div>
  );
}
