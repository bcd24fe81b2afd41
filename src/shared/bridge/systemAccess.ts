import type { IpcResult } from '../ipcResult.ts';
import type { Platform } from '../platform.ts';
import { request, send, signal } from './member.ts';

export type AccessStatus = 'granted' | 'denied' | 'not-determined' | 'restricted' | 'unknown' | 'unsupported';

/** How the sound of a call reaches the application. */
export type SystemAudioMode = 'native' | 'loopback' | 'portal' | 'unsupported';

export type SystemAudioStrategy =
  | 'native'
  | 'wasapi-loopback'
  | 'pipewire-loopback'
  /** The window's own loopback of the default output device. */
  | 'loopback'
  /** Meetings record the microphone only. */
  | 'unsupported';

export interface SystemAudioAccessResult {
  granted: boolean;
  status: AccessStatus;
  mode: SystemAudioMode;
  supportsPersistentGrant?: boolean;
  supportsPersistentPortalGrant?: boolean;
  supportsNativeCapture?: boolean;
  supportsOnboardingGrant?: boolean;
  requiresRuntimeSharePrompt?: boolean;
  strategy?: SystemAudioStrategy;
  restoreTokenAvailable?: boolean;
  portalVersion?: number | null;
  error?: string;
}

/** What is not known stays unsupported. */
export const DEFAULT_SYSTEM_AUDIO_ACCESS: Readonly<SystemAudioAccessResult> = {
  granted: false,
  status: 'unsupported',
  mode: 'unsupported',
  supportsPersistentGrant: false,
  supportsPersistentPortalGrant: false,
  supportsNativeCapture: false,
  supportsOnboardingGrant: false,
  requiresRuntimeSharePrompt: false,
  strategy: 'unsupported',
  restoreTokenAvailable: false,
  portalVersion: null,
};

export interface ScreenRecordingAccessResult {
  granted: boolean;
  status: AccessStatus;
  supported: boolean;
  /** Granted only since the start, so it works after the next one. */
  needsRelaunch?: boolean;
}

/** A picture of the display that shows the program being dictated into. */
export interface ScreenContextImage {
  mediaType: 'image/jpeg';
  /** Base64, without the prefix of a data URL. */
  data: string;
}

export interface SystemDefaultMicrophoneInfo {
  name: string;
  nativeId?: string;
  platform: Platform;
  source: 'system' | 'unavailable';
}

export const systemAccessMembers = {
  requestMicrophoneAccess: request<() => { granted: boolean; status?: AccessStatus }>(),
  checkMicrophoneAccess: request<() => { granted: boolean; status: AccessStatus }>(),
  getSystemDefaultMicrophone: request<(options?: { refresh?: boolean }) => SystemDefaultMicrophoneInfo>(),
  checkSystemAudioAccess: request<() => SystemAudioAccessResult>(),
  requestSystemAudioAccess: request<() => SystemAudioAccessResult>(),
  openMicrophoneSettings: request<() => IpcResult>(),
  openSoundInputSettings: request<() => IpcResult>(),
  openAccessibilitySettings: request<() => IpcResult>(),
  openSystemAudioSettings: request<() => IpcResult>(),
  openScreenRecordingSettings: request<() => IpcResult>(),
  openLoginItemsSettings: request<() => IpcResult>(),
};

export const accessibilityMembers = {
  /** A window has come to the point where the key listener may start. Only macOS cares. */
  markMacAccessibilityFeaturesReady: send({ channel: 'mac-accessibility-features-ready' }),
  checkAccessibilityPermission: request<(silent?: boolean) => boolean>(),
  promptAccessibilityPermission: request<() => boolean>(),
  /** Never shows a prompt. */
  checkAccessibilityTrusted: request<() => boolean>(),
  onAccessibilityMissing: signal(),
};

/** Pictures of the screen for the assistant. */
export const screenContextMembers = {
  checkScreenRecordingAccess: request<() => ScreenRecordingAccessResult>(),
  requestScreenRecordingAccess: request<() => ScreenRecordingAccessResult>(),
  captureScreenContext: request<() => ScreenContextImage | null>(),
  setScreenContextEnabled: request<(enabled: boolean) => IpcResult>({
    channel: 'screen-context-set-enabled',
  }),
};

/** The user's media player around a dictation; true when something changed. */
export const mediaPlaybackMembers = {
  toggleMediaPlayback: request<() => boolean>(),
  pauseMediaPlayback: request<() => boolean>(),
  resumeMediaPlayback: request<() => boolean>(),
};
