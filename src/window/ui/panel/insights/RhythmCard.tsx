/*
 * Charts when in the week the user talks, as a grid of dots with a row for each weekday and a
 * column for each active hour. `rhythm` holds seconds by day and hour, with Monday as day 0. The
 * busiest window is found first, and the headline, the dashed frame and the accent colour all
 * follow from it. Without such a window there is no card. Places are worked out from left to right
 * and mirrored at the end for right-to-left pages.
 */
import { useTranslation } from 'react-i18next';
import {
  activeHours,
  BUSIEST_HOURS,
  busiestWindow,
  formatDurationLong,
  partOfDay,
  startSentence,
} from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { pageDirection } from '../../kit/pageDirection.ts';
import { InsightsCard } from './InsightsCard.tsx';

/**
 * Measures are in units of the SVG's view box, not in pixels. The seven rows lie at 22 to 178,
 * which leaves room for the hour names near the bottom edge at 212.
 */
const CHART = {
  width: 560,
  height: 214,
  left: 50,
  right: 530,
  top: 22,
  row: 26,
  largest: 10.2,
  smallest: 1.3,
  gap: 1.5,
  /** The room that an hour's name needs. */
  label: 56,
};
const WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];

export function RhythmCard({ rhythm }: { rhythm: number[][] }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const peak = busiestWindow(rhythm);
  if (!peak) return null;
  const most = Math.max(...rhythm.flat());
  const hours = activeHours(rhythm);
  // The first and last columns sit right on the edges, so 13 hours have 12 steps of 40. At least
  // two hours are needed, as a single one would divide by zero.
  const step = (CHART.right - CHART.left) / (hours.length - 1);
  const fromStart = (x: number) => (pageDirection() === 'rtl' ? CHART.width - x : x);
  // Columns are placed by distance from the earliest hour, not by index, so the hours have to
  // follow each other without gaps to fill the width evenly.
  const xOf = (hour: number) => fromStart(CHART.left + (hour - Math.min(...hours)) * step);
  const yOf = (day: number) => CHART.top + day * CHART.row;
  // 2024 began on a Monday
  const dayName = (day: number, weekday: 'long' | 'narrow' = 'long') =>
    new Date(2024, 0, 1 + day).toLocaleDateString(locale, { weekday });
  // An hour of 24 rolls over to midnight of the next day, so the end of a window late in the
  // evening still gets a proper name.
  const hourName = (hour: number) =>
    new Date(2024, 0, 1, hour).toLocaleTimeString(locale, { hour: 'numeric' });
  const days =
    peak.days > 1
      ? t('insights.rhythm.dayRange', { from: dayName(peak.day), to: dayName(peak.day + peak.days - 1) })
      : startSentence(dayName(peak.day), locale);
  // In a mirrored chart the last hour is the leftmost, hence the smaller of the two places. Half a
  // step and half a row of margin put the edges between dots: for days 0 and 1 the frame runs from
  // 9 to 61, around rows at 22 and 48. It is drawn only if its first and last hours both have a
  // column.
  const frame = {
    x: Math.min(xOf(peak.hour), xOf(peak.hour + BUSIEST_HOURS - 1)) - step / 2,
    y: yOf(peak.day - 0.5),
    width: BUSIEST_HOURS * step,
    height: peak.days * CHART.row,
  };
  const isBusiest = (day: number, hour: number) =>
    day >= peak.day && day < peak.day + peak.days && hour >= peak.hour && hour < peak.hour + BUSIEST_HOURS;
  // Narrow columns shrink the dots so that neighbours stay at least 3 units apart. With 24 hours
  // the step is about 20.9 and the limit about 8.9; with 13 hours the usual 10.2 holds.
  const largest = Math.min(CHART.largest, step / 2 - CHART.gap);
  // Names only every so many columns, so that they do not overlap: at a step of 20.9, 56 / 20.9
  // rounds up to every third hour.
  const hoursALabel = Math.ceil(CHART.label / step);

  function dot(day: number, hour: number) {
    const seconds = rhythm[day]?.[hour] ?? 0;
    // The root makes the area of a dot, rather than its radius, follow the time. A quarter of the
    // busiest hour goes half of the way from smallest to largest, which is 5.75 when the largest
    // is 10.2. An hour without talk keeps the smallest size, in a faint ink and without a tooltip.
    const radius = CHART.smallest + Math.sqrt(seconds / most) * (largest - CHART.smallest);
    const ink = isBusiest(day, hour) ? 'fill-accent' : 'fill-foreground';
    return (
      <circle
        key={hour}
        cx={xOf(hour)}
        cy={yOf(day)}
        r={radius.toFixed(1)}
        className={seconds > 0 ? ink : 'fill-border-hover'}
      >
        {seconds > 0 && (
          <title>{`${dayName(day)} ${hourName(hour)}: ${formatDurationLong(seconds * 1000, t, locale)}`}</title>
        )}
      </circle>
    );
  }

  return (
    <InsightsCard
      label={t('insights.rhythm.label')}
      headline={t('insights.rhythm.headline', { part: t(partOfDay(peak.hour + BUSIEST_HOURS / 2)) })}
      detail={t('insights.rhythm.detail', {
        days,
        from: hourName(peak.hour),
        to: hourName(peak.hour + BUSIEST_HOURS),
      })}
    >
      <svg
        role="img"
        aria-label={t('insights.rhythm.chart')}
        viewBox={`0 0 ${CHART.width} ${CHART.height}`}
        className="mx-auto w-full max-w-140 overflow-visible fill-muted-foreground text-[13px]"
      >
        {hours.includes(peak.hour) && hours.includes(peak.hour + BUSIEST_HOURS - 1) && (
          <rect {...frame} rx={10} strokeDasharray="3 3" className="fill-accent/8 stroke-accent" />
        )}
        {WEEKDAYS.map((day) => (
          <g key={day}>
            <text x={fromStart(0)} y={yOf(day)} dominantBaseline="central">
              {dayName(day, 'narrow')}
            </text>
            {hours.map((hour) => dot(day, hour))}
          </g>
        ))}
        {hours
          .filter((_, column) => column % hoursALabel === 0)
          .map((hour) => (
            <text key={hour} x={xOf(hour)} y={CHART.height - 2} textAnchor="middle">
              {hourName(hour)}
            </text>
          ))}
      </svg>
      <p className="flex items-center gap-1.5 kit-note">
        <span className="size-2 rounded-full bg-accent" />
        {t('insights.rhythm.peak')}
      </p>
    </InsightsCard>
  );
}
