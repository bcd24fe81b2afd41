import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';

const BODY_KEYS = {
  detected: 'meetingNotification.body.detected',
  starting: 'meetingNotification.body.starting',
  underway: 'meetingNotification.body.underway',
  another: 'meetingNotification.body.another',
} as const;

const JOIN = { action: 'join', actionKey: 'meetingNotification.join' } as const;
const BEGIN_NOTE = { action: 'start', actionKey: 'notes.list.newNote' } as const;
const START = { action: 'start', actionKey: 'meetingNotification.start' } as const;

/** What the card says and offers. `title` is the event's own; without one the text of `titleKey` stands. */
export const resolveMeetingNotificationContent = ({
  variant,
  event,
  joinUrl,
}: Pick<MeetingNotificationData, 'variant' | 'event' | 'joinUrl'>) => ({
  title: (variant !== 'detected' && event?.summary) || null,
  titleKey:
    variant === 'another'
      ? ('meetingNotification.anotherCall' as const)
      : ('meetingNotification.title' as const),
  bodyKey: BODY_KEYS[variant],
  ...(joinUrl ? JOIN : variant === 'another' ? BEGIN_NOTE : START),
});
