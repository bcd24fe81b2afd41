/*
 * Keeps the window's copy of the update state in one mirror that the views subscribe to. Calls to
 * the bridge feed the state they get back into that mirror, so views change without waiting for a
 * pushed event. A rejected call reaches the caller and adopts nothing.
 */
import { useSyncExternalStore } from 'react';
import type { UpdateRestartResult, UpdateState } from '../../shared/bridge/applicationRecords.ts';
import { NO_UPDATES } from '../../shared/updateState.ts';
import { bridge } from '../bridge/index.ts';
import { ServiceMirror } from '../bridge/serviceMirror.ts';

const mirror = new ServiceMirror({
  initial: NO_UPDATES,
  ask: bridge.updatesGetState,
  follow: bridge.onUpdatesStateChanged,
});

export const useUpdateState = (): UpdateState => useSyncExternalStore(mirror.subscribe, mirror.get);

export const checkForUpdates = async (): Promise<UpdateState> => mirror.adopt(await bridge.updatesCheck());

export const downloadUpdate = async (): Promise<UpdateState> => mirror.adopt(await bridge.updatesDownload());

export const setUpdateAutoInstall = async (enabled: boolean): Promise<UpdateState> =>
  mirror.adopt(await bridge.updatesSetAutoInstall(enabled));

export async function restartToInstallUpdate(): Promise<UpdateRestartResult['result']> {
  // The answer carries two things: the state goes to the views, the result to the caller.
  const { result, state } = await bridge.updatesRestart();
  mirror.adopt(state);
  return result;
}
