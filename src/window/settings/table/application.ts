import type { CalendarAccount } from '../../../shared/bridge/calendarRecords.ts';
import type { NotificationPreferences } from '../../../shared/bridge/meetingRecords.ts';
import { spokenLanguagesOf } from '../../../shared/config/languageRegistry.ts';
import { START_SETTINGS } from '../../../shared/config/startSettings.ts';
import { isText } from '../../../shared/looseJson.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { normalizeUiLanguage } from '../../../shared/uiLanguage.ts';
import { i18n, startLanguage } from '../i18n.ts';
import { choice, flag, list, realNumber, text, wholeNumber } from './setting.ts';

export const DEFAULT_POST_MEETING_ENGINE_ID = FLUID_ENGINE_ID;
export const DEFAULT_POST_MEETING_DIARIZER_ID = FLUID_DIARIZER_ID;

const isAccount = (item: unknown): item is CalendarAccount =>
  typeof item === 'object' && item !== null && 'email' in item && isText(item.email);

export const appearance = {
  uiLanguage: text(() => i18n.language ?? startLanguage, 'Language of the interface', {
    read: (stored) => stored || undefined,
    accept: normalizeUiLanguage,
    isShared: true,
    tell: (service, language) => service.setUiLanguage(language),
    untold: 'Failed to sync UI language to main process',
  }),
  theme: choice(['auto', 'light', 'dark'], 'Colour theme'),
  floatingIconAutoHide: flag(
    START_SETTINGS.floatingIconAutoHide,
    'The pill hides while nothing is dictated',
    {
      onlyChanges: true,
      tell: (service, on) => service.notifyFloatingIconAutoHideChanged(on),
    },
  ),
  startMinimized: flag(START_SETTINGS.startMinimized, 'The application starts without its main window', {
    onlyChanges: true,
    tell: (service, on) => service.notifyStartMinimizedChanged(on),
  }),
  panelStartPosition: choice(['bottom-right', 'center', 'bottom-left'], 'Where the pill stands', {
    fallback: START_SETTINGS.panelStartPosition,
    onlyChanges: true,
    tell: (service, position) => service.notifyPanelStartPositionChanged(position),
  }),
  showPeoplePictures: flag(false, 'Pictures of people are asked for at gravatar.com'),
};

const notice = (field: keyof NotificationPreferences, meaning: string) =>
  flag(true, meaning, { tell: (service, on) => service.syncNotificationPreferences({ [field]: on }) });

export const notifications = {
  notificationsEnabled: notice('notificationsEnabled', 'Notifications at all'),
  notifyMeetingDetection: notice('notifyMeetingDetection', 'A notice when a meeting is detected'),
  notifyCalendarReminders: notice('notifyCalendarReminders', 'Reminders of calendar events'),
  notifyCalendarCallsOnly: notice(
    'notifyCalendarCallsOnly',
    'Reminders and agenda keep to events with a call',
  ),
};

export const calendars = {
  gcalAccounts: list(isAccount, 'Connected Google accounts'),
  gcalPrimaryOnly: flag(true, 'Only the primary Google calendar is read', {
    tell: (service, on) => service.gcalSetPrimaryOnly(on),
  }),
  mcalAccounts: list(isAccount, 'Connected Microsoft accounts'),
  mcalPrimaryOnly: flag(true, 'Only the primary Microsoft calendar is read', {
    tell: (service, on) => service.mcalSetPrimaryOnly(on),
  }),
  appleCalendarConnected: flag(false, 'Apple Calendar may be read'),
};

export const meetings = {
  meetingProcessDetection: flag(true, 'Running meeting programs count as a sign of a meeting', {
    tell: (service, processDetection) => service.meetingDetectionSetPreferences({ processDetection }),
  }),
  speakerDiarizationEnabled: flag(true, 'The speakers of a meeting are told apart', {
    tell: (service, on) => service.setSpeakerDiarizationEnabled(on),
  }),
  speakerAutoApplyThreshold: realNumber(0.75, 'Likeness at which a saved voice names a speaker; 0 is never', {
    tell: (service, likeness) => service.setSpeakerMatchThreshold(likeness),
  }),
  postMeetingEngineId: text(DEFAULT_POST_MEETING_ENGINE_ID, 'Engine of the pass after a meeting', {
    tell: (service, engineId) => service.setPostMeetingEngines({ engineId }),
  }),
  postMeetingDiarizerId: text(DEFAULT_POST_MEETING_DIARIZER_ID, 'What tells speakers apart in that pass', {
    tell: (service, diarizerId) => service.setPostMeetingEngines({ diarizerId }),
  }),
};

export const notes = {
  autoGenerateNoteTitle: flag(true, 'Notes get a title of their own'),
  noteFilesEnabled: flag(false, 'Notes are also kept as Markdown files'),
  noteFilesPath: text('', 'Folder of those files; empty is the usual one'),
};

export const user = {
  onboardingUseCases: list(isText, 'What the user wants the application for'),
  onboardingUseCaseNote: text('', "The same in the user's own words"),
  spokenLanguages: list(isText, 'Languages that the user speaks', {
    fallback: (entry) => spokenLanguagesOf([navigator.language, entry('uiLanguage') ?? navigator.language]),
  }),
  typingWordsPerMinute: wholeNumber(40, 'Typing speed, for the time that dictation saves'),
};
