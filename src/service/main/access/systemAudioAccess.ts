import {
  DEFAULT_SYSTEM_AUDIO_ACCESS,
  type SystemAudioAccessResult,
} from '../../../shared/bridge/systemAccess.ts';
import type { Platform } from '../../../shared/platform.ts';

type Permission = Pick<SystemAudioAccessResult, 'granted' | 'status'>;

/** What can record the sound of a call. */
export interface SystemAudioRecorders {
  /** How meetings do it on this machine. Without a source the window records, or nobody. */
  plan(): Promise<Pick<SystemAudioAccessResult, 'mode' | 'strategy'> & { source: object | null }>;
  linux: {
    getCapability(): Promise<
      Pick<SystemAudioAccessResult, 'supportsNativeCapture' | 'portalVersion' | 'error'> & {
        isInstalled: boolean;
      }
    >;
  };
  mac: {
    isSupported(): boolean;
    checkAccess(): Permission;
    /** Makes the system ask the user. */
    requestAccess(): Promise<Permission>;
  };
}

interface SystemAudioNeeds extends SystemAudioRecorders {
  platform: Platform;
  /** Where the user can change the answer. */
  openSettings(): Promise<unknown>;
}

const buildSystemAudioAccess = (known: Partial<SystemAudioAccessResult> = {}): SystemAudioAccessResult => ({
  ...DEFAULT_SYSTEM_AUDIO_ACCESS,
  ...known,
});

/** Whether meetings can record what the others say. Never asks the user. */
export async function getSystemAudioAccess({
  platform,
  plan,
  linux,
  mac,
}: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  const { mode, strategy, source } = await plan();
  if (platform === 'darwin')
    return buildSystemAudioAccess(mac.isSupported() ? { ...mac.checkAccess(), mode, strategy } : {});
  const granted = platform === 'win32' || source !== null;
  const way = { granted, mode, strategy, supportsNativeCapture: source !== null };
  if (platform === 'win32') return buildSystemAudioAccess({ ...way, status: 'granted' });
  const { supportsNativeCapture, portalVersion, error, isInstalled } = await linux.getCapability();
  return buildSystemAudioAccess({
    ...way,
    status: granted ? 'granted' : 'unknown',
    supportsNativeCapture,
    portalVersion,
    ...(isInstalled && error && { error }),
  });
}

/** Only macOS asks the user, and only once; after a refusal the settings are the way back. */
export async function requestSystemAudioAccess(needs: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  const { platform, mac, openSettings } = needs;
  if (platform === 'darwin' && mac.isSupported()) {
    const { granted } = await mac.requestAccess().catch(() => ({ granted: false }));
    if (!granted) await openSettings();
  }
  return getSystemAudioAccess(needs);
}
