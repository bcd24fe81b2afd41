import type { ScreenRecordingAccessResult } from '../../shared/bridge/systemAccess.ts';
import { bridge } from '../bridge/index.ts';
import { useCheckedAccess } from './useCheckedAccess.ts';

const NO_SCREEN_ACCESS: ScreenRecordingAccessResult = { granted: false, status: 'unknown', supported: false };

/** Whether the assistant may take a picture of the screen. */
export function useScreenRecordingPermission() {
  const { access, isMacOS, request } = useCheckedAccess(bridge.checkScreenRecordingAccess, NO_SCREEN_ACCESS);
  return {
    granted: access?.granted ?? false,
    supported: access?.supported ?? true,
    needsRelaunch: access?.needsRelaunch ?? false,
    isMacOS,
    request: async () => (await request(bridge.requestScreenRecordingAccess))?.granted ?? false,
  };
}
