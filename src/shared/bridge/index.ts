import {
  acknowledgementMembers,
  applicationMembers,
  cliInstallerMembers,
  logMembers,
  telemetryMembers,
  uiLanguageMembers,
  updateMembers,
} from './application.ts';
import { dictationMembers, dictationPreviewMembers, recordingLockMembers } from './dictation.ts';
import { dictionaryMembers } from './dictionary.ts';
import { dictationAudioMembers, historyMembers } from './history.ts';
import { hotkeyMembers, storedHotkeyMembers } from './hotkeys.ts';
import { gpuMembers, parakeetMembers, voiceActivityMembers, whisperMembers } from './localSpeech.ts';
import type { PageBridge } from './member.ts';
import { onboardingDemoMembers, onboardingMembers } from './onboarding.ts';
import { preferenceMembers, windowPreferenceMembers } from './preferences.ts';
import { providerProxyMembers } from './providerProxy.ts';
import { environmentMembers, secretKeyMembers } from './secretKeys.ts';
import {
  accessibilityMembers,
  mediaPlaybackMembers,
  screenContextMembers,
  systemAccessMembers,
} from './systemAccess.ts';
import { textInsertionMembers } from './textInsertion.ts';
import { agentPillMembers, controlPanelMembers, mainWindowMembers } from './windows.ts';

/** Every member that crosses between a window and the service, by family. */
export const bridgeTable = {
  ...onboardingMembers,
  ...onboardingDemoMembers,
  ...controlPanelMembers,
  ...mainWindowMembers,
  ...agentPillMembers,
  ...dictationMembers,
  ...recordingLockMembers,
  ...dictationPreviewMembers,
  ...textInsertionMembers,
  ...historyMembers,
  ...dictationAudioMembers,
  ...dictionaryMembers,
  ...whisperMembers,
  ...gpuMembers,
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
};

export type BridgeTable = typeof bridgeTable;
export type Bridge = PageBridge<BridgeTable>;
