/*
 * Assembles the update machinery for one installation and connects it to the windows. The
 * platform, the folders and the AppImage path decide whether there is a client that can replace
 * the program; without one, checks and downloads just return the current state. Requests arrive
 * through the hub's handlers, and each new state goes back out as a broadcast. The returned
 * manager is idle until its `start` is called.
 */
import { updateMembers } from '../../shared/bridge/application.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Hub } from '../core/hub/hub.ts';
import {
  type ApplicationFolders,
  applicationFolders,
  isPackaged,
} from '../core/processes/applicationFolders.ts';
import { ownAppImage } from '../core/processes/ownAppImage.ts';
import { AppImageUpdater } from './appImageUpdater.ts';
import { PackageWatch } from './packageWatch.ts';
import { loadUpdateConfig } from './updateConfig.ts';
import { UpdateManager, type UpdateManagerNeeds } from './updateManager.ts';
import { UpdatePrefsStore } from './updatePrefsStore.ts';
import { updaterSupport } from './updateState.ts';

interface UpdateParts extends Pick<UpdateManagerNeeds, 'version' | 'isBusy' | 'relaunch'> {
  platform: Platform;
  userData: string;
  hub: Hub;
  logger: Logger;
  /**
   * Worked out by `applicationFolders` when left out.
   */
  folders?: ApplicationFolders;
  /** Whether the user waits for something, or works in a window. */
  isAwaited(): boolean;
  /** A restart that nobody asks for. */
  relaunchAsItStands(): void;
}

/** Builds the updates of this installation, and answers the windows. */
export function createUpdates({ platform, userData, hub, folders, ...needs }: UpdateParts): UpdateManager {
  // `needs` stays whole, because it is also spread into the manager, which takes `relaunch` from
  // it.
  const { version, logger, isBusy, isAwaited, relaunchAsItStands } = needs;
  const places = folders ?? applicationFolders();
  const appImage = ownAppImage(process.env, places);
  // Nothing here could install a release on another system
  const config = platform === 'linux' ? loadUpdateConfig() : null;
  const updates = new UpdateManager({
    ...needs,
    support: updaterSupport({ isPackaged: isPackaged(places), platform, appImage, config }),
    client: config && appImage ? new AppImageUpdater({ config, appImage, version, logger }) : null,
    packageWatch: new PackageWatch({
      folders: places,
      // Stricter than the manager's own `isBusy`: with nothing busy but a user at work in a
      // window, a requested restart may go ahead while this one waits.
      isBusy: () => isBusy() || isAwaited(),
      startAgain: relaunchAsItStands,
      logger,
    }),
    prefs: new UpdatePrefsStore({ userData, logger }),
    pushState: (state) => hub.push.broadcastToWindows('onUpdatesStateChanged', state),
  });
  hub.handle(updateMembers, {
    updatesGetState: () => updates.getState(),
    updatesCheck: () => updates.check(),
    // A window's request counts as the user's own, unlike the download that `setAutoInstall` tries
    // by itself.
    updatesDownload: () => updates.download({ userRequested: true }),
    // Only a real `true` switches it on; 1 or 'true' would switch it off.
    updatesSetAutoInstall: (_window, enabled) => updates.setAutoInstall(enabled === true),
    updatesRestart: () => updates.restartToInstall(),
  });
  return updates;
}
