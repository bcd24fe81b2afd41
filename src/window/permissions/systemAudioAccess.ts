import {
  DEFAULT_SYSTEM_AUDIO_ACCESS,
  type SystemAudioAccessResult,
  type SystemAudioStrategy,
} from '../../shared/bridge/systemAccess.ts';
import type { Platform } from '../../shared/platform.ts';
import { bridge } from '../bridge/index.ts';

export { DEFAULT_SYSTEM_AUDIO_ACCESS };

const FALLBACKS: Record<Platform, Partial<SystemAudioAccessResult>> = {
  darwin: {},
  win32: { granted: true, status: 'granted', mode: 'loopback', strategy: 'loopback' },
  linux: { status: 'unknown' },
};

/** What holds when the service gives no answer. */
export const getFallbackSystemAudioAccess = (platform = bridge.getPlatform()): SystemAudioAccessResult => ({
  ...DEFAULT_SYSTEM_AUDIO_ACCESS,
  ...FALLBACKS[platform],
});

/** Only then can the application itself ask for the sound of other programs. */
export const canManageSystemAudioInApp = ({ mode }: Pick<SystemAudioAccessResult, 'mode'>): boolean =>
  mode === 'native';

/** The one strategy under which a window captures that sound itself. */
export const isLoopbackStrategy = (strategy: SystemAudioStrategy | undefined): boolean =>
  strategy === 'loopback';
