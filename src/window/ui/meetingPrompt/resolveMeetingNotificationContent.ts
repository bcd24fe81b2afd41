/*
 * Turns a prompt into the translation keys, the title and the action of its card. The table gives
 * the texts by variant, and a join link then changes both the action and the button's text. With a
 * link, "switch" keeps its body but its `actionKey` becomes `meetingNotification.join`, since the
 * later spread wins.
 */
import type { MeetingNotificationData, MeetingPromptVariant } from '../../../shared/bridge/meetingRecords.ts';

const ASKED = { titleKey: 'meetingNotification.title', actionKey: 'meetingNotification.start' } as const;
/**
 * `satisfies` makes a new variant without texts a type error, and `as const` keeps the keys as
 * literals. `ASKED` is spread first, so that "switch" can replace its `actionKey`.
 */
const TEXTS = {
  detected: { ...ASKED, bodyKey: 'meetingNotification.body.detected' },
  starting: { ...ASKED, bodyKey: 'meetingNotification.body.starting' },
  underway: { ...ASKED, bodyKey: 'meetingNotification.body.underway' },
  another: {
    titleKey: 'meetingNotification.anotherCall',
    bodyKey: 'meetingNotification.body.another',
    actionKey: 'notes.list.newNote',
  },
  switch: {
    ...ASKED,
    bodyKey: 'meetingNotification.body.switch',
    actionKey: 'notes.meeting.switch.confirm',
  },
} as const satisfies Record<MeetingPromptVariant, object>;

/** What the card says and offers. `title` is the event's own; without one the text of `titleKey` stands. */
export const resolveMeetingNotificationContent = ({
  variant,
  event,
  joinUrl,
}: Pick<MeetingNotificationData, 'variant' | 'event' | 'joinUrl'>) => ({
  ...TEXTS[variant],
  title: (variant !== 'detected' && variant !== 'another' && event?.summary) || null,
  action: joinUrl ? ('join' as const) : ('start' as const),
  ...(joinUrl && { actionKey: 'meetingNotification.join' as const }),
});
