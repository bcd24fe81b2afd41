import { applicationMembers } from '../../../shared/bridge/application.ts';
import type { Hub } from '../hub.ts';
import { toIpcFailure } from '../ipcFailure.ts';

/** A page must not make this program open files or start other programs. */
const OPENED_SCHEMES = new Set(['http:', 'https:', 'mailto:']);

interface ApplicationChannelNeeds {
  version: string;
  openExternalUrl(url: string): Promise<void>;
  relaunch(): void;
}

type HandledMembers = Pick<typeof applicationMembers, 'relaunchApp' | 'getAppVersion' | 'openExternal'>;

export function registerApplicationChannels(
  hub: Hub,
  { version, openExternalUrl, relaunch }: ApplicationChannelNeeds,
): void {
  hub.handle<HandledMembers>(applicationMembers, {
    relaunchApp: () => relaunch(),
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
