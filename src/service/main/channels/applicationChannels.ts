import { applicationMembers } from '../../../shared/bridge/application.ts';
import type { CleanupResult } from '../../../shared/bridge/applicationRecords.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';

/** A page must not make this program open files or start other programs. */
const OPENED_SCHEMES = new Set(['http:', 'https:', 'mailto:']);

interface ApplicationChannelNeeds {
  version: string;
  openExternalUrl(url: string): Promise<void>;
  relaunch(): void;
  quit(): void;
  eraseLocalData(): Promise<CleanupResult>;
}

export function registerApplicationChannels(
  hub: Hub,
  { version, openExternalUrl, relaunch, quit, eraseLocalData }: ApplicationChannelNeeds,
): void {
  hub.handle(applicationMembers, {
    cleanupApp: () => eraseLocalData(),
    relaunchApp: () => relaunch(),
    quitApp: () => quit(),
    getAppVersion: () => ({ version }),
    openExternal: async (_window, address) => {
      try {
        const { protocol, href } = new URL(address);
        if (!OPENED_SCHEMES.has(protocol))
          return { success: false, error: `Blocked URL scheme: ${protocol}` };
        await openExternalUrl(href);
        return { success: true };
      } catch (error) {
        return toIpcFailure(error);
      }
    },
  });
}
