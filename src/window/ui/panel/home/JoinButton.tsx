/*
 * Draws the button that joins a calendar event, with an icon and label that depend on whether the
 * event has a call link and whether it is running.
 */
import { useTranslation } from 'react-i18next';
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import { getMeetingJoinUrl } from '../../../../shared/calendar/meetingJoinUrl.ts';
import { bridge } from '../../../bridge/index.ts';
import { useAttempt } from '../../../notes/useAttempt.ts';
import { Button, type ButtonProps } from '../../kit/controls/index.ts';
import { openExternalLink } from '../../kit/externalLinks.ts';
import { DotIcon, PencilIcon, VideoIcon } from '../../kit/icons/index.ts';
import { onFirstClick } from '../../kit/onFirstClick.ts';

/** Opens the call, where there is one. The service then brings up the event's note, which records. */
export function JoinButton({
  event,
  isNow,
  ...look
}: ButtonProps & { event: CalendarEvent; isNow?: boolean }) {
  const { t } = useTranslation();
  const attempt = useAttempt();
  const link = getMeetingJoinUrl(event);
  // Shown only before the event starts; once isNow is set, a dot takes its place. The label goes
  // the other way: a link decides it first, and isNow matters only without one.
  const Sign = link ? VideoIcon : PencilIcon;
  const withoutLink = isNow ? 'upcoming.transcribe' : 'upcoming.takeNotes';
  const join = () => {
    // The link is opened first and nothing waits for it, so a failure to start the note, which
    // attempt reports, doesn't keep the user out of the call.
    if (link) openExternalLink(link);
    void attempt(bridge.joinCalendarMeeting(event.id), 'notes.meeting.startFailed');
  };
  return (
    <Button variant="outline" size="sm" onClick={onFirstClick(join)} {...look}>
      {isNow ? <DotIcon size={8} fill="currentColor" className="text-accent" /> : <Sign size={13} />}
      {t(link ? 'upcoming.joinAndTranscribe' : withoutLink)}
    </Button>
  );
}
