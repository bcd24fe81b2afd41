/*
 * Decides how a meeting gets the computer's sound on the present platform. A manager for each
 * platform is made up front, and `plan` asks them in a fixed order: the tap of macOS, then
 * Windows, then Linux. The result names the mode and strategy and carries the manager to start, or
 * null where the service records nothing itself.
 */
import type { ChildProcess } from 'node:child_process';
import type { SystemAudioMode, SystemAudioStrategy } from '../../../shared/bridge/systemAccess.ts';
import { collectAudioCaptureHelperPids } from '../detection/microphone/excludedProcessIds.ts';
import { AudioTapManager } from './audioTapManager.ts';
import type { SystemAudioSource } from './captureHelper.ts';
import type { HelperNeeds } from './helperRun.ts';
import { LinuxAudioManager } from './linuxAudioManager.ts';
import { WindowsLoopbackAudioManager } from './windowsLoopbackAudioManager.ts';

/** How the computer's sound reaches a meeting. */
export interface MeetingSystemAudioPlan {
  mode: SystemAudioMode;
  strategy: SystemAudioStrategy;
  /** Null where the service records none itself. */
  source: SystemAudioSource | null;
}

export const MICROPHONE_ONLY: MeetingSystemAudioPlan = {
  mode: 'unsupported',
  strategy: 'unsupported',
  source: null,
};
/**
 * The plan for Windows when its helper cannot record: still a loopback, but without a source in
 * the service.
 */
export const WINDOW_LOOPBACK: MeetingSystemAudioPlan = {
  mode: 'loopback',
  strategy: 'loopback',
  source: null,
};

export interface SystemAudioSourceNeeds extends HelperNeeds {
  userData: string;
  watchHelperProcess?(child: ChildProcess, name: string): unknown;
}

export function createSystemAudioSources(needs: SystemAudioSourceNeeds) {
  const mac = new AudioTapManager(needs);
  const windows = new WindowsLoopbackAudioManager(needs);
  const linux = new LinuxAudioManager(needs);
  return {
    mac,
    windows,
    linux,
    /** With `refresh`, Windows is asked anew what it supports. */
    async plan({ refresh = false } = {}): Promise<MeetingSystemAudioPlan> {
      if (mac.isSupported()) return { mode: 'native', strategy: 'native', source: mac };
      if (needs.platform === 'win32') {
        // Without `refresh` this may be an earlier answer, so frequent planning does not start a
        // probe each time.
        const { available } = await windows.getCapability({ force: refresh });
        return available
          ? { mode: 'loopback', strategy: 'wasapi-loopback', source: windows }
          : WINDOW_LOOPBACK;
      }
      // Also reached on a Mac whose tap is unsupported; an unavailable answer then leaves the
      // microphone alone.
      const { available } = await linux.getCapability();
      return available ? { mode: 'loopback', strategy: 'pipewire-loopback', source: linux } : MICROPHONE_ONLY;
    },
    getAudioCaptureHelperPids: () => collectAudioCaptureHelperPids([mac, linux, windows]),
  };
}
