import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  counted,
  type DayTimeline,
  formatClockTime,
  formatTimeRange,
  hourLabels,
  type TimelineBand,
  type TimelineTick,
} from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { followRowKeys } from '../../kit/keys/rowKeys.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';
import { LiveDot } from '../../kit/page/index.ts';
import { dotted } from './dotted.ts';
import { JoinButton } from './JoinButton.tsx';

const BAND_LOOKS = {
  recorded: 'border-foreground border-t-2 bg-foreground/10',
  past: 'border-border-hover border-t-2 bg-foreground/5',
  next: 'border border-border-hover border-b-0 border-dashed',
  live: 'border-accent border-t-2 bg-accent/15',
};
const LEGEND = [
  ['home.ribbon.legendOrvane', 'h-3 w-0.5 bg-accent'],
  ['home.ribbon.legendMeeting', `h-3 w-4 ${BAND_LOOKS.past}`],
  ['home.ribbon.legendTranscribed', `h-3 w-4 ${BAND_LOOKS.recorded}`],
  ['home.ribbon.legendNow', 'size-[7px] rounded-full bg-accent'],
] as const;
/** From the present time, which covers them where the page is narrow. */
const NEARBY = 17;
const CENTRED = 'absolute -translate-x-1/2 rtl:translate-x-1/2';

const at = (x: number) => ({ insetInlineStart: `${x}%` });

function RibbonBand({ band, onOpenNote }: { band: TimelineBand; onOpenNote(id: number): void }) {
  const { t } = useTranslation();
  const times = formatTimeRange(band, useUiLocale());
  const { noteId, event, style } = band;
  const label = band.label || t('upcoming.untitledEvent');
  const look = {
    title: dotted(label, times),
    className: `kit-focusable @container absolute bottom-0 flex items-start overflow-hidden rounded-t-sm ${BAND_LOOKS[style]}`,
    style: { ...at(band.x), width: `${band.width}%`, top: band.row === 0 ? 0 : '45%' },
    children: <span className="@max-[52px]:hidden truncate px-1 text-[10px] leading-4">{label}</span>,
  };
  if (noteId !== null)
    return (
      <button
        type="button"
        aria-label={t('home.ribbon.openRecorded', { title: label })}
        onClick={() => onOpenNote(noteId)}
        {...look}
      />
    );
  if (!event || style === 'past') return <div {...look} />;
  return (
    <Popover>
      <PopoverTrigger aria-label={look.title} {...look} />
      <PopoverContent aria-label={label} className="w-64">
        <p dir="auto" className="wrap-anywhere font-medium text-[13px]">
          {label}
        </p>
        <p className="kit-note">{times}</p>
        <JoinButton event={event} variant="default" className="mt-3 w-full" />
      </PopoverContent>
    </Popover>
  );
}

/** Large enough to hit, and no larger than half the way to the next one. */
function widthOf({ x }: TimelineTick, neighbours: readonly (TimelineTick | undefined)[]): string {
  const gaps = neighbours.flatMap((tick) => (tick ? Math.abs(tick.x - x) : []));
  return `clamp(8px, ${Math.min(100, ...gaps)}%, 24px)`;
}

function Ticks({ ticks, onSelect }: { ticks: TimelineTick[]; onSelect(id: number): void }) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const [shownAt, setShownAt] = useState<number>();
  const shown = ticks.find((tick) => tick.at === shownAt);
  const labelOf = (tick: TimelineTick) =>
    t('home.ribbon.tickLabel', { time: formatClockTime(tick.at, locale), ...counted(tick.words, locale) });
  const hide = (tick: TimelineTick) => setShownAt((current) => (current === tick.at ? undefined : current));
  return (
    <>
      {ticks.map((tick, index) => (
        <button
          key={`${tick.id}|${tick.at}`}
          type="button"
          aria-label={labelOf(tick)}
          disabled={tick.id === null}
          className={`kit-focusable bottom-0 flex min-h-6 items-end justify-center disabled:cursor-default ${CENTRED}`}
          style={{ ...at(tick.x), width: widthOf(tick, [ticks[index - 1], ticks[index + 1]]) }}
          onClick={() => tick.id !== null && onSelect(tick.id)}
          onPointerEnter={() => setShownAt(tick.at)}
          onFocus={() => setShownAt(tick.at)}
          onPointerLeave={() => hide(tick)}
          onBlur={() => hide(tick)}
        >
          <span
            className={classNames('w-0.5 rounded-t-full', tick.latest ? 'bg-accent' : 'bg-accent/50')}
            style={{ height: tick.height }}
          />
        </button>
      ))}
      {shown && (
        <div
          role="tooltip"
          className={`pointer-events-none bottom-full z-10 mb-1.5 w-max max-w-64 px-3 py-2 text-xs page-card ${CENTRED}`}
          style={{ insetInlineStart: `clamp(130px, ${shown.x}%, 100% - 130px)` }}
        >
          <p className="font-medium">{labelOf(shown)}</p>
          <p dir="auto" className="line-clamp-2 text-muted-foreground">
            {shown.preview}
          </p>
        </div>
      )}
    </>
  );
}

interface DayRibbonProps {
  timeline: DayTimeline;
  now: Date;
  onOpenNote(id: number): void;
  onSelectDictation(id: number): void;
}

export function DayRibbon({
  timeline: { nowX, bands, ticks, hours },
  now,
  onOpenNote,
  onSelectDictation,
}: DayRibbonProps) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const labels = hourLabels(hours, locale);
  return (
    <section aria-label={t('home.ribbon.label')} onKeyDown={(event) => followRowKeys(event, ':scope > div')}>
      <div className="mb-3 flex @max-xl:hidden items-center gap-4 kit-note">
        <h2 className="kit-eyebrow me-auto">{t('home.ribbon.label')}</h2>
        {LEGEND.map(([text, look]) => (
          <span key={text} className="flex items-center gap-1.5">
            <span className={look} />
            {t(text)}
          </span>
        ))}
      </div>
      <div className="relative h-[54px]">
        <span
          className="absolute start-0 top-full border-foreground/60 border-t"
          style={{ width: `${nowX}%` }}
        />
        <span
          className="absolute end-0 top-full border-border-hover border-t border-dashed"
          style={at(nowX)}
        />
        {bands.map((band) => (
          <RibbonBand key={band.key} band={band} onOpenNote={onOpenNote} />
        ))}
        <Ticks ticks={ticks} onSelect={onSelectDictation} />
        <span className={`top-full flex -translate-y-[3px] ${CENTRED}`} style={at(nowX)}>
          <LiveDot className="bg-accent" />
        </span>
      </div>
      <div className="relative mt-2.5 h-5 whitespace-nowrap kit-note">
        {hours.map((hour, index) => (
          <span
            key={hour.at}
            className={classNames(
              `@max-xl:even:hidden ${CENTRED}`,
              Math.abs(hour.x - nowX) < NEARBY && '@max-xl:hidden',
            )}
            style={at(hour.x)}
          >
            <span className="@max-xl:hidden">{labels[index]}</span>
            {/* Its neighbours are hidden there, and may be those that name the half of the day */}
            <span className="hidden @max-xl:inline">{hourLabels([hour], locale)}</span>
          </span>
        ))}
        <b className={`font-semibold text-foreground ${CENTRED}`} style={at(nowX)}>
          {formatClockTime(now, locale)}
        </b>
      </div>
    </section>
  );
}
