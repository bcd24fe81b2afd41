import { meetingNotificationMembers } from '../../../shared/bridge/meetings.ts';
import { only } from '../../../shared/bridge/member.ts';
import { pillMembers } from '../../../shared/bridge/windows.ts';
import type { Hub } from '../../core/hub/hub.ts';
import type { MeetingPromptWindow } from './meetingPromptWindow.ts';

export function registerMeetingPromptChannels(hub: Hub, prompt: MeetingPromptWindow): void {
  hub.handle(only(meetingNotificationMembers, 'getMeetingNotificationData', 'meetingNotificationReady'), {
    getMeetingNotificationData: () => prompt.data,
    meetingNotificationReady: (from) => prompt.showNotificationWindow(from),
  });
  hub.handle(only(pillMembers, 'setNotificationInteractivity'), {
    setNotificationInteractivity: (from, isInteractive) => {
      prompt.setNotificationInteractivity(from, Boolean(isInteractive));
      return { success: true };
    },
  });
}
