/*
 * Sums up the week in a card with a headline number, a few sentences and a bar chart drawn as SVG.
 * The daily stats are summed first, and the sum decides the mode (words, meetings or both), which
 * then governs the headline, the sentences, the bars and the legend. Shared helpers turn the days
 * into chart points; ChartDay draws a column for each, and Bar the shape inside it. Coordinates
 * are SVG units, in which y grows downwards and base is the foot of the bars.
 */
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { HomeDigest } from '../../../../shared/bridge/home.ts';
import {
  buildWeekChartPoints,
  counted,
  formatCount,
  formatDurationLong,
  formatDurationShort,
  formatUnits,
  LEAST_SAVED_MS,
  parseDayKey,
  peakDay,
  recordedCount,
  sumDailyStats,
  timeSavedMs,
  typingSpeed,
  WEEK_CHART_GEOMETRY,
  type WeekChartMode,
  type WeekChartPoint,
  weekChartMode,
  weekChartTop,
  weekChartValue,
} from '../../../../shared/home/index.ts';
import { openSettings, showView } from '../../../panel/panelNavigation.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { formatDate } from '../../kit/dates/dateFormatting.ts';
import { pageDirection } from '../../kit/pageDirection.ts';
import { TextLink } from '../../kit/texts/index.ts';

const { width, height, base, radius, labelY } = WEEK_CHART_GEOMETRY;
const CHART_NAMES = {
  words: 'home.week.chartWords',
  meetings: 'home.week.chartMeetings',
  combined: 'home.week.chartCombined',
};
/**
 * For days without a bar. The dot has the radius of a bar's rounded end and rests on the same base
 * line, so the row of days stays even.
 */
const DOT_FILLS = { past: 'fill-foreground/10', today: 'fill-accent', future: 'fill-foreground/5' };

/**
 * Draws a dot when top is null, otherwise a bar from top down to base with meetings in its lower
 * part. The id is taken before the early return because hooks must run in the same order on each
 * render.
 */
function Bar({ cx, top, split, state }: WeekChartPoint) {
  const clip = useId();
  if (top === null) return <circle cx={cx} cy={base - radius} r={radius} className={DOT_FILLS[state]} />;
  const bar = { x: cx - radius, y: top, width: 2 * radius, height: base - top, rx: radius };
  // The height at which the meeting part begins, never above the bar itself. Without a split it
  // equals top, so the whole bar is meetings. With top 40, split 70 and base 100, dictation fills
  // 40 to 70 and meetings 70 to 100.
  const meetingsFrom = Math.max(split ?? top, top);
  const meetingFill = state === 'today' ? 'fill-foreground' : 'fill-foreground/30';
  // A difference this small is no visible dictation, so one plain bar is enough.
  if (meetingsFrom - top < 0.01) return <rect {...bar} className={meetingFill} />;
  // The full bar is drawn in the dictation colour, then again in the meeting colour through a clip
  // with square corners. That gives a straight line between the two while the outer ends stay
  // round, which two separate rounded bars would not. A split at base leaves the second bar out.
  // The id must be unique in the document, or bars would use each other's clip.
  return (
    <>
      <rect {...bar} className={state === 'today' ? 'fill-accent' : 'fill-foreground/15'} />
      <clipPath id={clip}>
        <rect {...bar} y={meetingsFrom} height={base - meetingsFrom} rx={0} />
      </clipPath>
      {meetingsFrom < base && <rect {...bar} clipPath={`url(#${clip})`} className={meetingFill} />}
    </>
  );
}

function ChartDay({ point, mode }: { point: WeekChartPoint; mode: WeekChartMode }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const { cx, top, value, state } = point;
  const named = (weekday: 'long' | 'narrow') => formatDate(parseDayKey(point.date), locale, { weekday });
  // The value means words in one mode and a duration in the other two, so it must not be formatted
  // without looking at the mode.
  const amount =
    mode === 'words' ? formatUnits('words', value, t, locale) : formatDurationLong(value, t, locale);
  // Future days can't be focused, and their title names only the weekday. The transparent
  // rectangle makes the whole column, 40 units wide, react to the pointer, so the title also
  // appears above a low bar or a dot.
  return (
    <g
      tabIndex={state === 'future' ? undefined : 0}
      textAnchor="middle"
      className="kit-focusable text-[11px]"
    >
      <title>
        {state === 'future' ? named('long') : t('home.week.dayValue', { day: named('long'), value: amount })}
      </title>
      <rect x={cx - 20} width={40} height={height} fill="transparent" />
      <Bar {...point} />
      {state === 'today' && top !== null && (
        <text x={cx} y={top - 8} className="fill-foreground font-medium">
          {mode === 'words' ? formatCount(value, locale) : formatDurationShort(value, t, locale)}
        </text>
      )}
      <text
        x={cx}
        y={labelY}
        className={state === 'today' ? 'fill-foreground font-semibold' : 'fill-muted-foreground'}
      >
        {named('narrow')}
      </text>
    </g>
  );
}

export function WeekCard({ digest: { days, today }, typingWpm }: { digest: HomeDigest; typingWpm: number }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const week = sumDailyStats(days);
  const mode = weekChartMode(week);
  // A week that yields no mode has nothing to chart, and the card disappears as a whole. The hooks
  // stand above this line for that reason.
  if (!mode) return null;
  // SVG coordinates don't follow the page direction, so for right-to-left pages each centre is
  // mirrored: a day 30 from the left ends up 30 from the right. Only the position changes; the
  // points keep their order, and with it the focus order.
  const points = buildWeekChartPoints(days, today, mode).map((point) =>
    pageDirection() === 'rtl' ? { ...point, cx: width - point.cx } : point,
  );
  // Cuts off unused space above the bars. The viewBox starts here and is shorter by the same
  // amount, so its lower edge stays at height: with a top of 24 and a height of 160 it is 136
  // high.
  const chartTop = weekChartTop(points);
  const [saved, peak] = [timeSavedMs(week, typingWpm), peakDay(days, mode)];
  // Entries that don't apply are falsy and are filtered out before joining; if none is left the
  // paragraph is empty and hides itself. In words mode the count of recordings is left out. Time
  // saved below the least amount is dropped here and also takes the comparison line under the
  // chart with it.
  const sentences = [
    mode !== 'words' &&
      t(
        week.recordings > 0 ? 'home.week.recordingsCount' : 'home.week.meetingsCount',
        counted(recordedCount(week), locale),
      ),
    saved >= LEAST_SAVED_MS && t('home.week.saved', { saved: formatDurationLong(saved, t, locale) }),
    peak &&
      t(mode === 'words' ? 'home.week.loudest' : 'home.week.busiest', {
        day: formatDate(parseDayKey(peak), locale, { weekday: 'long' }),
      }),
  ];
  return (
    <section className="page-card space-y-3 p-5">
      <div className="flex items-baseline justify-between">
        <h2 className="kit-eyebrow">{t('home.week.title')}</h2>
        <TextLink onClick={() => showView('insights')}>{t('home.week.insights')}</TextLink>
      </div>
      <p className="text-muted-foreground text-sm">
        <b className="font-display font-normal text-[32px] text-foreground tabular-nums leading-9">
          {mode === 'words'
            ? formatCount(week.words, locale)
            : formatDurationShort(weekChartValue(week, mode), t, locale)}
        </b>{' '}
        {mode === 'words' ? t('home.week.wordsSuffix', { count: week.words }) : t('home.week.recordedSuffix')}
      </p>
      <p className="text-[13px] text-muted-foreground empty:hidden">
        {sentences.filter(Boolean).join(t('common.sentenceGap'))}
      </p>
      <svg
        viewBox={`0 ${chartTop} ${width} ${height - chartTop}`}
        aria-label={t(CHART_NAMES[mode])}
        className="mx-auto w-full max-w-sm overflow-visible"
      >
        {points.map((point) => (
          <ChartDay key={point.date} point={point} mode={mode} />
        ))}
      </svg>
      {mode === 'combined' && (
        <p className="flex items-center gap-1.5 pt-1 kit-note">
          <span className="size-2 rounded-full bg-foreground" />
          {t('home.week.legendMeetings')}
          <span className="ms-3 size-2 rounded-full bg-accent" />
          {t('home.week.legendDictation')}
        </p>
      )}
      {mode !== 'meetings' && saved >= LEAST_SAVED_MS && (
        <p className="border-border-subtle border-t pt-3 kit-note">
          {t('home.week.comparedWith', { wpm: formatCount(typingSpeed(typingWpm), locale) })}
          {t('common.sentenceGap')}
          <TextLink onClick={() => openSettings('general')}>{t('home.week.changeInSettings')}</TextLink>
        </p>
      )}
    </section>
  );
}
