import type { Platform } from '../../../shared/platform.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import {
  getMicrophoneSelectionMode,
  type MicrophoneResolution,
  type MicrophoneSettings,
  resolveMicrophoneSelection,
} from './microphoneSelection.ts';

export interface MicrophoneLookup {
  /** Whatever the user has chosen. */
  forceSystemDefault: boolean;
  /** The devices have changed, so the system is asked again. */
  refreshSystemDefault: boolean;
}

export type ResolveMicrophone = (lookup: MicrophoneLookup) => Promise<MicrophoneResolution>;

interface PreferredMicrophoneNeeds {
  getSettings(): MicrophoneSettings & { setSelectedMicDevice?(deviceId: string, label: string): void };
  mediaDevices: Pick<MediaDevices, 'enumerateDevices'>;
  getSystemDefault: RecordingBridge['getSystemDefaultMicrophone'];
}

/** Turns the user's preference into one of the inputs that are there now. */
export async function resolvePreferredMicrophone(
  { getSettings, mediaDevices, getSystemDefault }: PreferredMicrophoneNeeds,
  { forceSystemDefault, refreshSystemDefault }: MicrophoneLookup,
): Promise<MicrophoneResolution> {
  const settings = getSettings();
  const effective = forceSystemDefault ? { microphoneSelectionMode: 'system' } : settings;
  const devices = await mediaDevices.enumerateDevices();
  const systemDefault =
    getMicrophoneSelectionMode(effective) === 'system'
      ? await getSystemDefault({ refresh: refreshSystemDefault }).catch(() => null)
      : null;
  const resolution = resolveMicrophoneSelection(devices, effective, systemDefault);
  const { mode, status, device } = resolution;
  // The label finds the device again when its id has changed
  if (mode === 'specific' && device && (status === 'remapped' || !settings.selectedMicDeviceLabel)) {
    settings.setSelectedMicDevice?.(device.deviceId, device.label);
  }
  return resolution;
}

/**
 * On Linux the system's default is left to the sound server. When the user chooses another one there, it moves even a
 * running recording along, while a page hears nothing of it and would stay with the device that it had pinned.
 */
export const createMicrophoneResolver =
  (needs: PreferredMicrophoneNeeds & { platform: Platform }): ResolveMicrophone =>
  async (lookup) => {
    const followsSystem =
      lookup.forceSystemDefault || getMicrophoneSelectionMode(needs.getSettings()) === 'system';
    return needs.platform === 'linux' && followsSystem
      ? { mode: 'system', status: 'chromium-default', device: null }
      : resolvePreferredMicrophone(needs, lookup);
  };
