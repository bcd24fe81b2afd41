import { windowsTrayIdentity } from '../../../package.json';
import { resolveTrayIdentity } from './trayIdentity.ts';
import { TrayManager, type TrayManagerNeeds } from './trayManager.ts';

/** The tray of this build. Its icon shows with `createTray` of the manager. */
export function createTray(needs: Omit<TrayManagerNeeds, 'identity'>): TrayManager {
  const build = { platform: needs.platform, channel: process.env.ORVANE_CHANNEL, windowsTrayIdentity };
  return new TrayManager({ ...needs, identity: resolveTrayIdentity(build) });
}
