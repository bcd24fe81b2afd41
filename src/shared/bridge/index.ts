import { dictationMembers, dictationPreviewMembers, recordingLockMembers } from './dictation.ts';
import type { PageBridge } from './member.ts';
import { onboardingMembers } from './onboarding.ts';
import { textInsertionMembers } from './textInsertion.ts';
import { agentPillMembers, controlPanelMembers, mainWindowMembers } from './windows.ts';

/** Every member that crosses between a window and the service, by family. */
export const bridgeTable = {
  ...onboardingMembers,
  ...controlPanelMembers,
  ...mainWindowMembers,
  ...agentPillMembers,
  ...dictationMembers,
  ...recordingLockMembers,
  ...dictationPreviewMembers,
  ...textInsertionMembers,
};

export type BridgeTable = typeof bridgeTable;
export type Bridge = PageBridge<BridgeTable>;
