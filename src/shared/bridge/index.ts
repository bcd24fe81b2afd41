import { accountMembers, syncMembers, teamMembers } from './account.ts';
import {
  acknowledgementMembers,
  applicationMembers,
  cliInstallerMembers,
  logMembers,
  telemetryMembers,
  uiLanguageMembers,
  updateMembers,
} from './application.ts';
import { audioFileMembers, uploadMembers, urlDownloadMembers, voiceDraftMembers } from './audioFiles.ts';
import {
  appleCalendarMembers,
  availabilityMembers,
  contactMembers,
  googleCalendarMembers,
  microsoftCalendarMembers,
} from './calendars.ts';
import {
  assemblyAiMembers,
  batchTranscriptionMembers,
  cortiMembers,
  deepgramMembers,
  dictationRealtimeMembers,
  geminiMembers,
  providerTestMembers,
} from './cloudSpeech.ts';
import { conversationMembers } from './conversations.ts';
import {
  dictationMembers,
  dictationPreviewMembers,
  recordingLockMembers,
  recordingSafeMembers,
} from './dictation.ts';
import { dictionaryMembers } from './dictionary.ts';
import { dictationAudioMembers, dictationSearchMembers, historyMembers, setAsideMembers } from './history.ts';
import { homeMembers } from './home.ts';
import { hotkeyMembers, storedHotkeyMembers } from './hotkeys.ts';
import { exportMembers, importMembers } from './imports.ts';
import { labelMembers } from './labels.ts';
import {
  gpuMembers,
  parakeetMembers,
  voiceActivityMembers,
  whisperMembers,
  whisperPackMembers,
} from './localSpeech.ts';
import {
  meetingDetectionMembers,
  meetingNotificationMembers,
  meetingTranscriptionMembers,
} from './meetings.ts';
import type { PageBridge } from './member.ts';
import {
  folderMembers,
  meetingNoteMembers,
  noteActionMembers,
  noteFileMembers,
  noteMembers,
  noteNavigationMembers,
} from './notes.ts';
import { onboardingDemoMembers, onboardingMembers } from './onboarding.ts';
import { meetingAudioMembers, postMeetingMembers } from './postMeeting.ts';
import { preferenceMembers, windowPreferenceMembers } from './preferences.ts';
import { providerProxyMembers } from './providerProxy.ts';
import { llamaServerMembers, localModelMembers, reasoningMembers } from './reasoning.ts';
import { environmentMembers, secretKeyMembers } from './secretKeys.ts';
import {
  diarizationMembers,
  meetingSpeakerMembers,
  speakerMembers,
  voiceDirectoryMembers,
} from './speakers.ts';
import {
  accessibilityMembers,
  mediaPlaybackMembers,
  screenContextMembers,
  systemAccessMembers,
} from './systemAccess.ts';
import { textInsertionMembers } from './textInsertion.ts';
import { agentPillMembers, controlPanelMembers, pillMembers } from './windows.ts';

/** Every member that crosses between a window and the service, by family. */
export const bridgeTable = {
  ...onboardingMembers,
  ...onboardingDemoMembers,
  ...controlPanelMembers,
  ...pillMembers,
  ...agentPillMembers,
  ...dictationMembers,
  ...recordingLockMembers,
  ...recordingSafeMembers,
  ...dictationPreviewMembers,
  ...textInsertionMembers,
  ...historyMembers,
  ...dictationSearchMembers,
  ...dictationAudioMembers,
  ...setAsideMembers,
  ...dictionaryMembers,
  ...whisperMembers,
  ...gpuMembers,
  ...whisperPackMembers,
  ...parakeetMembers,
  ...voiceActivityMembers,
  ...secretKeyMembers,
  ...environmentMembers,
  ...providerProxyMembers,
  ...hotkeyMembers,
  ...storedHotkeyMembers,
  ...preferenceMembers,
  ...windowPreferenceMembers,
  ...systemAccessMembers,
  ...accessibilityMembers,
  ...screenContextMembers,
  ...mediaPlaybackMembers,
  ...applicationMembers,
  ...acknowledgementMembers,
  ...cliInstallerMembers,
  ...telemetryMembers,
  ...updateMembers,
  ...uiLanguageMembers,
  ...logMembers,
  ...accountMembers,
  ...syncMembers,
  ...teamMembers,
  ...audioFileMembers,
  ...uploadMembers,
  ...urlDownloadMembers,
  ...voiceDraftMembers,
  ...appleCalendarMembers,
  ...availabilityMembers,
  ...contactMembers,
  ...googleCalendarMembers,
  ...microsoftCalendarMembers,
  ...assemblyAiMembers,
  ...batchTranscriptionMembers,
  ...cortiMembers,
  ...deepgramMembers,
  ...dictationRealtimeMembers,
  ...geminiMembers,
  ...providerTestMembers,
  ...conversationMembers,
  ...homeMembers,
  ...exportMembers,
  ...importMembers,
  ...labelMembers,
  ...meetingDetectionMembers,
  ...meetingNotificationMembers,
  ...meetingTranscriptionMembers,
  ...folderMembers,
  ...meetingNoteMembers,
  ...noteActionMembers,
  ...noteFileMembers,
  ...noteMembers,
  ...noteNavigationMembers,
  ...meetingAudioMembers,
  ...postMeetingMembers,
  ...llamaServerMembers,
  ...localModelMembers,
  ...reasoningMembers,
  ...diarizationMembers,
  ...meetingSpeakerMembers,
  ...speakerMembers,
  ...voiceDirectoryMembers,
};

export type BridgeTable = typeof bridgeTable;
export type Bridge = PageBridge<BridgeTable>;
