import type { SystemAudioAccessResult } from '../../../shared/bridge/systemAccess.ts';
import type { Platform } from '../../../shared/platform.ts';

interface Capability {
  available?: boolean;
  supportsSystemAudio?: boolean;
  supportsNativeCapture?: boolean;
  portalVersion?: number | null;
  error?: string | undefined;
}
type Permission = Pick<SystemAudioAccessResult, 'granted' | 'status'>;

/** What can record the sound of a call. Each may be missing. */
export interface SystemAudioRecorders {
  linux?: { getCapability(): Promise<Capability> };
  windows?: { getCapability(): Promise<Capability> };
  mac?: {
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

/** What is not known stays unsupported. */
const buildSystemAudioAccess = (known: Partial<SystemAudioAccessResult> = {}): SystemAudioAccessResult => ({
  granted: false,
  status: 'unsupported',
  mode: 'unsupported',
  strategy: 'unsupported',
  supportsPersistentGrant: false,
  supportsPersistentPortalGrant: false,
  supportsNativeCapture: false,
  supportsOnboardingGrant: false,
  requiresRuntimeSharePrompt: false,
  restoreTokenAvailable: false,
  portalVersion: null,
  ...known,
});
const NATIVE = { mode: 'native', strategy: 'native' } as const;

/** Without the helper, the window records the default output itself. */
async function getWindowsSystemAudioAccess({ windows }: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  const capability = await windows?.getCapability().catch(() => undefined);
  const supportsNativeCapture = capability?.available === true;
  const strategy = supportsNativeCapture ? 'wasapi-loopback' : 'loopback';
  return buildSystemAudioAccess({
    granted: true,
    status: 'granted',
    mode: 'loopback',
    strategy,
    supportsNativeCapture,
  });
}

async function getLinuxSystemAudioAccess({ linux }: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  const failed = (failure: Error): Capability => ({ error: failure.message });
  const capability = (await linux?.getCapability().catch(failed)) ?? {};
  const { available, supportsSystemAudio, supportsNativeCapture = false, portalVersion, error } = capability;
  const granted = available === true && supportsSystemAudio === true && supportsNativeCapture;
  const isMissing = !error || error.includes('helper binary not found');
  return buildSystemAudioAccess({
    granted,
    status: granted ? 'granted' : 'unknown',
    ...(granted && { mode: 'loopback', strategy: 'pipewire-loopback' }),
    supportsNativeCapture,
    portalVersion: portalVersion ?? null,
    ...(!isMissing && { error }),
  });
}

async function getMacSystemAudioAccess({ mac }: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  return buildSystemAudioAccess(mac?.isSupported() ? { ...mac.checkAccess(), ...NATIVE } : {});
}

const ACCESS = {
  linux: getLinuxSystemAudioAccess,
  win32: getWindowsSystemAudioAccess,
  darwin: getMacSystemAudioAccess,
};

/** Whether meetings can record what the others say. Never asks the user. */
export const getSystemAudioAccess = (needs: SystemAudioNeeds): Promise<SystemAudioAccessResult> =>
  ACCESS[needs.platform](needs);

/** Only macOS asks the user, and only once; after a refusal the settings are the way back. */
export async function requestSystemAudioAccess(needs: SystemAudioNeeds): Promise<SystemAudioAccessResult> {
  const { platform, mac, openSettings } = needs;
  if (platform === 'darwin' && mac?.isSupported()) {
    const { granted } = await mac.requestAccess().catch(() => ({ granted: false }));
    if (!granted) await openSettings();
  }
  return getSystemAudioAccess(needs);
}
