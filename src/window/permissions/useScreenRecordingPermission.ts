/*
 * Narrows the checked access to plain flags. Until the service answers, the screen counts as
 * supported but not granted, and a failed request answers false.
 */
import { bridge } from '../bridge/index.ts';
import { useCheckedAccess } from './useCheckedAccess.ts';

/** Whether the assistant may take a picture of the screen. */
export function useScreenRecordingPermission() {
  const { access, isMacOS, request } = useCheckedAccess(bridge.checkScreenRecordingAccess);
  return {
    granted: access?.granted ?? false,
    supported: access?.supported ?? true,
    needsRelaunch: access?.needsRelaunch ?? false,
    isMacOS,
    request: async () => (await request(bridge.requestScreenRecordingAccess))?.granted ?? false,
  };
}
