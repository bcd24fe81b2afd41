import type { InferenceMode } from '../config/inferenceScopes.ts';
import type { IpcResult } from '../ipcResult.ts';
import type { PillStartPosition } from '../windows/pillPosition.ts';
import { push, request, send } from './member.ts';
import type { LocalTranscriptionProvider } from './speechSettings.ts';

/** Which local servers the next start makes ready before they are asked for. */
export interface StartupPreferences {
  useLocalWhisper: boolean;
  localTranscriptionProvider: LocalTranscriptionProvider;
  model?: string;
  language?: string;
  spokenLanguages?: readonly string[];
  useCleanupModel: boolean;
  cleanupMode: InferenceMode;
  cleanupModel?: string;
  useDictationAgent: boolean;
  dictationAgentMode: InferenceMode;
  dictationAgentModel?: string;
}

export const preferenceMembers = {
  syncStartupPreferences: request<(preferences: StartupPreferences) => void>(),
  /** A setting that the service itself changed. */
  onSettingUpdated: push<{ key: string; value: unknown }>(),
  getAutoStartEnabled: request<() => { enabled: boolean; requiresApproval: boolean }>(),
  setAutoStartEnabled: request<(enabled: boolean) => IpcResult>(),
};

export const windowPreferenceMembers = {
  /** The service stores it and hands it on to the pill on the same channel. */
  notifyFloatingIconAutoHideChanged: send<[enabled: boolean]>({
    channel: 'floating-icon-auto-hide-changed',
  }),
  onFloatingIconAutoHideChanged: push<boolean>(),
  notifyPanelStartPositionChanged: send<[position: PillStartPosition]>({
    channel: 'panel-start-position-changed',
  }),
  notifyStartMinimizedChanged: send<[enabled: boolean]>({ channel: 'start-minimized-changed' }),
};
