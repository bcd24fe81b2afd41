import { once } from 'node:events';
import { join } from 'node:path';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Shell } from '../../shell/index.ts';
import { launchChild } from '../core/processes/launchChild.ts';

interface ExternalUrlOpenerNeeds {
  shell: Pick<Shell, 'openExternal'>;
  platform: Platform;
  logger: Logger;
  windowsFolder?: string;
}

export type OpenExternalUrl = (address: string) => Promise<void>;

export const isExternalBrowserUrl = (address: string): boolean => /^https?:\/\//.test(address);

/** It takes "=" and "," for separators and mishandles queries, and it runs whatever is no web address. */
const explorerCanOpen = ({ protocol, href }: URL) => /^https?:$/.test(protocol) && !/[?#=,]/.test(href);

/**
 * Opens an address in the user's browser. On Windows the running desktop starts it where that is possible: the
 * meeting recorder leaves out the sound of every process that this one started.
 */
export function createExternalUrlOpener({
  shell,
  platform,
  logger,
  windowsFolder = process.env.SystemRoot || 'C:\\Windows',
}: ExternalUrlOpenerNeeds): OpenExternalUrl {
  return async (address) => {
    const url = new URL(address);
    if (platform === 'win32' && explorerCanOpen(url)) {
      try {
        // The whole path: a bare name would be looked up in the working directory first
        const program = join(windowsFolder, 'explorer.exe');
        const explorer = launchChild(program, [url.href], { detached: true, stdio: 'ignore' });
        await once(explorer, 'spawn');
        explorer.unref();
        return;
      } catch (failure) {
        const error = messageOf(failure);
        logger.warn('explorer.exe launch failed, opening URL in-process', { error });
      }
    }
    await shell.openExternal(url.href);
  };
}
