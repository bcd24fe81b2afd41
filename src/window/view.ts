import type { ComponentType } from 'react';
import { type WindowRole, windowRoleOf } from '../shared/windows/windowRole.ts';

/** Each window loads only the view that it shows. */
const views: Record<WindowRole, () => Promise<ComponentType>> = {
  pill: async () => (await import('./ui/pill/App.tsx')).App,
  'agent-dictation-pill': async () =>
    (await import('./ui/pill/agentPill/AgentDictationPillApp.tsx')).AgentDictationPillApp,
  'meeting-notification': async () =>
    (await import('./ui/meetingPrompt/MeetingNotificationWindow.tsx')).MeetingNotificationWindow,
  'control-panel': async () => (await import('./ui/panel/AppRouter.tsx')).AppRouter,
};

const role = windowRoleOf(location);

/** Its files are on their way while the page still runs the code that all windows share. */
export const view = role && views[role]();
