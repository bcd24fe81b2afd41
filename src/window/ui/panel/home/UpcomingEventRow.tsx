/*
 * Draws one calendar event as a row of the upcoming list. The row compares the event's span with
 * the given time and picks one of three forms: a link to an existing note, a join button on a
 * second line for an event that is due, or the attendees with a join button that appears on hover
 * or focus. The attendees open a popover with names, answers and the call link. Nothing here keeps
 * time itself, so a row changes its form only when the parent passes a new now.
 */
import { useTranslation } from 'react-i18next';
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import { parseAttendees } from '../../../../shared/calendar/attendees.ts';
import { getMeetingJoinUrl } from '../../../../shared/calendar/meetingJoinUrl.ts';
import { mailboxOf } from '../../../../shared/emailAddress.ts';
import { eventSpan, formatClockTime, formatTimeRange, isJoinable } from '../../../../shared/home/index.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button } from '../../kit/controls/index.ts';
import { openExternalLink } from '../../kit/externalLinks.ts';
import { ArrowRightIcon, VideoIcon } from '../../kit/icons/index.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/menus/index.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { LiveDot } from '../../kit/page/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { JoinButton } from './JoinButton.tsx';

/**
 * Limits the faces on the trigger only; the popover lists every parsed attendee. With 5 attendees
 * the row shows two avatars and +3.
 */
const MOST_AVATARS = 2;
/**
 * Colours of the dot beside a name, by the answer in the calendar. An answer that isn't listed, or
 * none at all, falls back to a neutral border colour where this is read.
 */
const ANSWER_LOOKS: Readonly<Record<string, string>> = {
  accepted: 'bg-success',
  declined: 'bg-destructive',
  tentative: 'bg-warning',
};

/**
 * Title and times come from the row, already formatted, so the popover repeats exactly what the
 * row says.
 */
function People({ event, title, times }: { event: CalendarEvent; title: string; times: string }) {
  const { t } = useTranslation();
  const attendees = parseAttendees(event);
  const link = getMeetingJoinUrl(event);
  // With fewer than two parsed attendees there is no list worth opening, but the event may still
  // carry a count. The number leaves one person out: a count of 5 gives +4, and a count of 1 shows
  // nothing.
  if (attendees.length < 2)
    return event.attendees_count > 1 && <bdi className="kit-note">+{event.attendees_count - 1}</bdi>;
  return (
    <Popover>
      <PopoverTrigger className="kit-focusable flex flex-none items-center kit-note">
        <span className="sr-only">{t('notes.participants.attendees', { count: attendees.length })}</span>
        {attendees.slice(0, MOST_AVATARS).map(({ email, displayName }) => (
          <PersonAvatar
            key={`${displayName}|${email}`}
            email={email}
            displayName={displayName}
            size={22}
            className="-ms-1 ring-2 ring-surface-1"
          />
        ))}
        {attendees.length > MOST_AVATARS && (
          <span aria-hidden="true" className="ms-1">
            <bdi>+{attendees.length - MOST_AVATARS}</bdi>
          </span>
        )}
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={title} className="w-72">
        <p className="wrap-anywhere font-medium text-[13px]">
          <bdi>{title}</bdi>
        </p>
        <p className="kit-note">{times}</p>
        <ul className="kit-scroll mt-2 max-h-60 space-y-2">
          {attendees.map(({ email, displayName, self, responseStatus }) => (
            <li key={`${displayName}|${email}`} className="flex items-center gap-2.5">
              <PersonAvatar email={email} displayName={displayName} />
              <div className="min-w-0 flex-1">
                <p className="truncate text-[13px]">
                  {displayName || mailboxOf(email ?? '')} {self && t('notes.participants.me')}
                </p>
                <p className="truncate kit-note">{email}</p>
              </div>
              <span
                className={`size-1.5 rounded-full ${ANSWER_LOOKS[responseStatus ?? ''] ?? 'bg-border-hover'}`}
              />
            </li>
          ))}
        </ul>
        {link && (
          <Button variant="outline" size="sm" className="mt-3 w-full" onClick={() => openExternalLink(link)}>
            {t('upcoming.openMeetingLink')}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}

export function UpcomingEventRow({
  event,
  now,
  onOpenNote,
}: {
  event: CalendarEvent;
  now: Date;
  /**
   * Given only when a note for this event is known. It then replaces the join buttons and the
   * attendees, even if the event is running.
   */
  onOpenNote?: () => void;
}) {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const start = Date.parse(event.start_time);
  // Without a usable span the event is taken as a moment with no length at its start time, so it
  // still gets a clock time but practically never counts as running.
  const span = eventSpan(event) ?? { start, end: start };
  // Both ends are included: an event from 10:00 to 10:30 is running at exactly 10:00 and still at
  // exactly 10:30.
  const isNow = span.start <= now.getTime() && now.getTime() <= span.end;
  // Wider than isNow, since isJoinable can also hold outside the span. Being due brings the join
  // button out into a second grid row under the title, where it stays visible; being now adds the
  // live dot, the tinted background and the word in place of the clock time.
  const isDue = isNow || isJoinable(event, now);
  // An event without a summary, or with an empty one, gets the translated placeholder. The row
  // uses the title as text and tooltip, and the popover as heading and accessible name.
  const [title, times] = [event.summary || t('upcoming.untitledEvent'), formatTimeRange(span, locale)];
  return (
    <li
      className={classNames(
        'group/event grid min-h-10 grid-cols-[minmax(3.75rem,auto)_minmax(0,1fr)_auto] items-center gap-x-2 px-4',
        isDue && 'py-2.5',
        isNow && 'bg-accent/5',
      )}
    >
      <span title={times} className="flex items-center gap-1.5 whitespace-nowrap tabular-nums kit-note">
        {isNow && <LiveDot className="bg-accent" />}
        {isNow ? t('upcoming.now') : formatClockTime(span.start, locale)}
      </span>
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        <span dir="auto" title={title} className="truncate text-[13px]">
          {title}
        </span>
        {getMeetingJoinUrl(event) && (
          <span role="img" aria-label={t('home.upcoming.hasCallLink')} className="text-muted-foreground">
            <VideoIcon size={12} />
          </span>
        )}
        {!onOpenNote && !isDue && (
          // Without a width it still takes the focus, and then the title makes room for it
          <span className="ms-auto w-0 flex-none overflow-clip opacity-0 [overflow-clip-margin:4px] group-focus-within/event:w-auto group-hover/event:w-auto group-focus-within/event:opacity-100 group-hover/event:opacity-100">
            <JoinButton event={event} />
          </span>
        )}
      </span>
      {onOpenNote && (
        <TextLink className="flex flex-none items-center gap-1" onClick={onOpenNote}>
          {t('home.upcoming.openNote')}
          <ArrowRightIcon size={12} className="rtl:-scale-x-100" />
        </TextLink>
      )}
      {!onOpenNote &&
        (isDue ? (
          <JoinButton
            event={event}
            isNow={isNow}
            className="col-start-2 row-start-2 mt-2 justify-self-start"
          />
        ) : (
          <People event={event} title={title} times={times} />
        ))}
    </li>
  );
}
