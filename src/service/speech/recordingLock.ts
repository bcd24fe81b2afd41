/*
 * Keeps one holder in memory: the first pipeline to ask gets the lock, and asking again succeeds
 * for it. A release by another pipeline leaves the holder in place, though it too answers success.
 */
import { recordingLockMembers } from '../../shared/bridge/dictation.ts';
import type { Hub } from '../core/hub/hub.ts';

/** Lets the recording pipelines of the windows take turns. */
export function registerRecordingLockChannels(hub: Hub): void {
  let holder: string | null = null;
  hub.handle(recordingLockMembers, {
    acquireRecordingLock: (_window, pipeline) => {
      holder ??= pipeline;
      return holder === pipeline ? { success: true } : { success: false, holder };
    },
    releaseRecordingLock: (_window, pipeline) => {
      if (holder === pipeline) holder = null;
      return { success: true };
    },
  });
}
