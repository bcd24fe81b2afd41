/*
 * Draws a bar of who spoke when, with the speakers and their shares of the talk listed beneath it.
 * The turns are laid out once as spans in percent of the bar, and the same spans serve both the
 * drawing and the lookup of what lies under the cursor. The bar and the list are tied by one
 * highlighted speaker key, which the list sets and the bar reads to fade everyone else. Naming is
 * offered either for all speakers at once through a button or, when none is left unnamed, by a
 * pencil on each entry that can be named.
 */
import { type MouseEvent, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { groupBy } from '../../../../shared/groupBy.ts';
import { formatPercent } from '../../../../shared/home/index.ts';
import { type TimelineSpan, timelineSpans } from '../../../../shared/meetings/transcript/speakerStats.ts';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  canBeNamedAtOnce,
  FIRST_SPEAKER_COLOR,
  formatDurationLabel,
  hasMultipleSpeakers,
  meetingClock,
  type SpeakerRoster,
  type SpeakerRosterEntry,
  speakersWithTurns,
} from '../../../../shared/meetings/view/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { PencilIcon } from '../../kit/icons/index.ts';
import { SpeakerName } from './SpeakerName.tsx';

interface SpeakerTimelineProps {
  turns: readonly TranscriptTurn[];
  /**
   * Only shown as the duration label. The scale of the bar comes from the turns themselves, so
   * this value doesn't move any span.
   */
  seconds: number;
  roster: SpeakerRoster;
  readOnly?: boolean;
  /**
   * Without it the bar still shows its tooltip, but keeps the default cursor and ignores clicks.
   */
  onSpanClick?(span: TimelineSpan): void;
  /**
   * Without it the button for naming everyone is left out, even when some speakers have no name.
   */
  onNameSpeakers?(): void;
}

/** A span with its place on the bar, in percent. */
type PlacedSpan = TimelineSpan & { from: number; width: number; clock: string };

/**
 * Least width of a span, in percent of the bar. One second of an hour would take about 0.03
 * percent and be close to invisible, so it is drawn and hit as 0.25.
 */
const NARROWEST_PERCENT = 0.25;
/**
 * Opacity of the other speakers' shapes while one speaker is highlighted.
 */
const FADED = 0.18;

/** One shape for each speaker: a long meeting has thousands of spans. */
function layOut(turns: readonly TranscriptTurn[]) {
  const { spans, total } = timelineSpans(turns);
  // Every time goes through the same clock before it is scaled, so positions, widths and the
  // printed timecodes agree with each other.
  const { at } = meetingClock(turns);
  // Percent of the bar for one unit of clock time. If the total comes to 200, the scale is 0.5,
  // and a span from 20 to 50 starts at 10 and is 15 wide. The fallback to 1 keeps a total of zero
  // from dividing by zero.
  const scale = 100 / (at(total) || 1);
  const placed = spans.map((span): PlacedSpan => {
    const [start, end] = [at(span.start), at(span.end)];
    return {
      ...span,
      from: start * scale,
      width: Math.max(NARROWEST_PERCENT, (end - start) * scale),
      clock: `${formatTimecode(start)}–${formatTimecode(end)}`,
    };
  });
  // All spans of a speaker become one path of closed rectangles in the 100 by 1 view box. A span
  // at 10 with width 15 gives "M10.00 0h15.00v1H10.00z": go to its top left corner, right by the
  // width, down the full height, back to the left edge and close.
  const shapes = [...groupBy(placed, ({ speakerKey }) => speakerKey)].map(([speakerKey, own]) => ({
    speakerKey,
    outline: own
      .map(({ from, width }) => `M${from.toFixed(2)} 0h${width.toFixed(2)}v1H${from.toFixed(2)}z`)
      .join(''),
  }));
  return { placed, shapes };
}

function TimelineBar({
  turns,
  roster,
  onSpanClick,
  highlighted,
}: SpeakerTimelineProps & { highlighted: string | null }) {
  const { t } = useTranslation();
  // Hovering sets state on each mouse move, so the layout is kept until the turns array itself is
  // replaced.
  const { placed, shapes } = useMemo(() => layOut(turns), [turns]);
  // The cursor's own percent is kept beside the span, so that the tooltip follows the cursor and
  // not the start of a long span.
  const [pointed, setPointed] = useState<{ span: PlacedSpan; percent: number } | null>(null);

  function spanUnder({ currentTarget, clientX }: MouseEvent) {
    const { left, width } = currentTarget.getBoundingClientRect();
    // The drawing is stretched to the width of the element, so pixels must be turned into percent
    // first: 150 px into a bar 600 px wide is 25.
    const percent = ((clientX - left) / width) * 100;
    // Spans widened to the minimum can overlap their neighbours, and both edges count as inside.
    // Searching from the end lets the later span win there; in a gap nothing is found and the
    // tooltip goes away.
    const span = placed.findLast((one) => one.from <= percent && percent <= one.from + one.width);
    return span ? { span, percent } : null;
  }

  return (
    // Time runs as it does in the player below, in every language
    <div dir="ltr" className="relative">
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: keys reach the same places in the list */}
      <svg
        role="img"
        aria-label={t('notes.transcript.timelineAria')}
        viewBox="0 0 100 1"
        preserveAspectRatio="none"
        className="h-3.5 w-full rounded-[5px] bg-surface-3"
        cursor={pointed && onSpanClick ? 'pointer' : undefined}
        onMouseMove={(event) => setPointed(spanUnder(event))}
        onMouseLeave={() => setPointed(null)}
        onClick={(event) => {
          // Looked up anew from the click's own position, so a click doesn't depend on a mouse
          // move having come before it.
          const under = spanUnder(event);
          if (under) onSpanClick?.(under.span);
        }}
      >
        {shapes.map(({ speakerKey, outline }) => (
          <path
            key={speakerKey}
            d={outline}
            fill={roster.get(speakerKey)?.color ?? FIRST_SPEAKER_COLOR}
            opacity={highlighted && highlighted !== speakerKey ? FADED : 1}
          />
        ))}
      </svg>
      {pointed && (
        <div
          role="tooltip"
          className="speaker-tooltip"
          style={{ insetInlineStart: `clamp(70px, ${pointed.percent}%, 100% - 70px)` }}
        >
          <bdi className="font-medium">
            {roster.get(pointed.span.speakerKey)?.label ?? t('notes.speaker.unknown')}
          </bdi>
          <bdi className="tabular-nums opacity-80">{pointed.span.clock}</bdi>
        </div>
      )}
    </div>
  );
}

/** Who spoke when. With a single speaker there is nothing to tell. */
export function SpeakerTimeline(props: SpeakerTimelineProps) {
  const { turns, seconds, roster, readOnly = false, onNameSpeakers } = props;
  const { t } = useTranslation();
  const locale = useUiLocale();
  // Key of the speaker whose list entry is hovered or focused. With null nobody is faded.
  const [highlighted, setHighlighted] = useState<string | null>(null);
  // This return has to stay below the hooks: a roster can grow from one speaker to several between
  // renders, and React needs the same hooks to run each time.
  if (!hasMultipleSpeakers(roster, turns.length)) return null;
  const speakers = speakersWithTurns(roster);
  // One speaker who could be named now and has no name is enough to switch the whole section from
  // pencils to the shared button.
  const hasUnnamed = speakers.some((entry) => canBeNamedAtOnce(entry) && !entry.resolvedName);
  const offersRename = (entry: SpeakerRosterEntry) => !hasUnnamed && !readOnly && canBeNamedAtOnce(entry);
  return (
    <section
      aria-label={t('notes.transcript.whoSpoke')}
      className="grid gap-2.5 rounded-xl border border-border-subtle bg-surface-1 px-4 py-3"
    >
      <div className="flex items-center justify-between">
        <h2 className="kit-eyebrow">{t('notes.transcript.whoSpoke')}</h2>
        <span className="text-muted-foreground text-xs">{formatDurationLabel(seconds, t)}</span>
      </div>
      <TimelineBar {...props} highlighted={highlighted} />
      <div className="flex min-w-0 flex-wrap items-center gap-x-4 gap-y-1">
        <ul className="flex min-w-0 flex-1 basis-56 flex-wrap gap-x-5 text-xs">
          {speakers.map((entry) => (
            <li
              key={entry.firstTurnId}
              className="group flex h-6 max-w-64 items-center gap-1.5"
              onMouseEnter={() => setHighlighted(entry.key)}
              onMouseLeave={() => setHighlighted(null)}
              onFocus={() => setHighlighted(entry.key)}
              onBlur={() => setHighlighted(null)}
            >
              <SpeakerName entry={entry} readOnly={readOnly} />
              <span className="relative text-muted-foreground tabular-nums">
                {formatPercent(entry.share, locale)}
                {offersRename(entry) && (
                  // It takes no room: the next name must not move away from under a press
                  <span
                    aria-hidden="true"
                    className="pointer-events-none absolute inset-0 hidden items-center bg-surface-1 group-focus-within:flex group-hover:flex"
                  >
                    <PencilIcon size={12} />
                  </span>
                )}
              </span>
            </li>
          ))}
        </ul>
        {hasUnnamed && !readOnly && onNameSpeakers && (
          <Button variant="secondary" size="sm" className="h-6.5" onClick={onNameSpeakers}>
            {t('notes.transcript.nameSpeakers')}
          </Button>
        )}
      </div>
    </section>
  );
}
