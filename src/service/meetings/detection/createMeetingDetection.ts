import { dictationMembers } from '../../../shared/bridge/dictation.ts';
import { meetingDetectionMembers, meetingNotificationMembers } from '../../../shared/bridge/meetings.ts';
import { only } from '../../../shared/bridge/member.ts';
import type { Shell } from '../../../shell/index.ts';
import type { CalendarReminderScheduler } from '../../calendar/calendarReminderScheduler.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import { resolveBundledBinary } from '../../core/processes/binaryResolver.ts';
import type { WindowManager } from '../../windows/windowManager.ts';
import { MeetingDetectionEngine, type MeetingDetectionNeeds } from './meetingDetectionEngine.ts';
import { MeetingProcessDetector, type ProcessDetectorNeeds } from './meetingProcessDetector.ts';
import { MicHolds } from './micHolds.ts';
import { AudioActivityDetector } from './microphone/audioActivityDetector.ts';
import { createExcludedProcessIdProvider } from './microphone/excludedProcessIds.ts';
import { type MicrophoneSourceNeeds, microphoneSourceOf } from './microphone/microphoneSources.ts';
import { createProcessList, printedBy } from './processList.ts';

export interface DetectionNeeds
  extends Pick<MeetingDetectionNeeds, 'database' | 'translate' | 'logger' | 'recordedChanged'>,
    Pick<MicrophoneSourceNeeds, 'platform' | 'watchHelperProcess'>,
    Pick<ProcessDetectorNeeds, 'followApplications'> {
  hub: Hub;
  shell: Pick<Shell, 'sound'>;
  windows: Pick<
    WindowManager,
    'input' | 'controlPanel' | 'meetingPrompt' | 'meetingNotices' | 'openExternalUrl' | 'on'
  >;
  reminders: CalendarReminderScheduler;
  notes: Pick<MeetingDetectionNeeds, 'effects'>;
}

function registerDetectionChannels(hub: Hub, engine: MeetingDetectionEngine): void {
  const members = [
    'meetingDetectionGetPreferences',
    'meetingDetectionSetPreferences',
    'syncNotificationPreferences',
    'joinCalendarMeeting',
    'isMeetingRecorded',
  ] as const;
  hub.handle(only(meetingDetectionMembers, ...members), {
    meetingDetectionGetPreferences: () => ({ success: true, preferences: engine.getPreferences() }),
    meetingDetectionSetPreferences: (_window, preferences) => {
      engine.setPreferences(Object(preferences));
      return { success: true };
    },
    syncNotificationPreferences: (_window, preferences) => {
      if (typeof preferences !== 'object' || !preferences)
        return { success: false, error: 'Invalid preferences' };
      engine.setNotificationPreferences(preferences);
      return { success: true };
    },
    isMeetingRecorded: () => engine.isMeetingRecorded,
    joinCalendarMeeting: (_window, eventId) =>
      engine.joinCalendarMeeting(eventId).then(() => ({ success: true }), toIpcFailure),
  });
  hub.handle(only(meetingNotificationMembers, 'meetingNotificationRespond'), {
    meetingNotificationRespond: async (_window, detectionId, action) => {
      await engine.handleNotificationResponse(detectionId, action);
      return { success: true };
    },
  });
}

export function createMeetingDetection(
  needs: DetectionNeeds,
  getAudioCaptureHelperPids: () => number[],
): MeetingDetectionEngine {
  const { hub, shell, windows, reminders, logger } = needs;
  const getProcessList = createProcessList(needs);
  const processes = new MeetingProcessDetector({ ...needs, getProcessList });
  const findHelper = (name: string) => resolveBundledBinary(name, 'meeting');
  const audio = new AudioActivityDetector({
    source: microphoneSourceOf({ ...needs, getProcessList, printedBy, findHelper }),
    getExcludedProcessIds: createExcludedProcessIdProvider(getAudioCaptureHelperPids, async () => [
      (await shell.sound.processId()) ?? process.pid,
    ]),
    isMeetingAppRunning: () => processes.isAnyRunning,
    logger,
  });
  const engine = new MeetingDetectionEngine({
    ...needs,
    processes,
    audio,
    effects: needs.notes.effects,
    window: windows.meetingPrompt,
    notices: windows.meetingNotices,
    findMeetingAtHand: (isRecorded) => reminders.findMeetingAtHand(isRecorded),
    showMeetingNote: windows.controlPanel.queueMeetingNoteNavigation,
    showNote: (noteId) => windows.controlPanel.queueNoteNavigation({ noteId, folderId: null }),
    openExternalUrl: windows.openExternalUrl,
    push: hub.push,
  });
  reminders.on('reminder', (event) => engine.handleCalendarReminder(event));
  const { input } = windows;
  const [warm, spoken] = [new MicHolds(), new MicHolds()];
  const followSpeech = () => engine.setOwnUse('dictation', input.isDictating() || spoken.isHeld);
  input.on('changed', followSpeech);
  spoken.on('changed', followSpeech);
  windows.on('meeting-mode-left', () => engine.setMeetingModeActive(false));
  // No sign of a meeting: the microphone is kept open between dictations
  warm.on('changed', (isHeld) => engine.setOwnUse('warm-hold', isHeld));
  hub.handle(only(dictationMembers, 'micWarmHoldChanged'), { micWarmHoldChanged: warm.tell });
  hub.handle(only(meetingDetectionMembers, 'spokenMessageChanged'), { spokenMessageChanged: spoken.tell });
  registerDetectionChannels(hub, engine);
  return engine;
}
