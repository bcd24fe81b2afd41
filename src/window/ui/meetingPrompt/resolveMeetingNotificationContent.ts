import type { MeetingNotificationData } from '../../../shared/bridge/meetingRecords.ts';

const BODY_KEYS = {
  detected: 'meetingNotification.body.detected',
  starting: 'meetingNotification.body.starting',
  underway: 'meetingNotification.body.underway',
} as const;

const JOIN = { action: 'join', actionKey: 'meetingNotification.join' } as const;
const START = { action: 'start', actionKey: 'meetingNotification.start' } as const;

/** What the card says and offers. `title` is the event's own; without one the text of `titleKey` stands. */
export const resolveMeetingNotificationContent = ({
  variant,
  event,
  joinUrl,
}: Pick<MeetingNotificationData, 'variant' | 'event' | 'joinUrl'>) => ({
  title: (variant !== 'detected' && event?.summary) || null,
  titleKey: 'meetingNotification.title' as const,
  bodyKey: BODY_KEYS[variant],
  ...(joinUrl ? JOIN : START),
});
