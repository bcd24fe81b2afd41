import { preferenceMembers } from '../../../shared/bridge/preferences.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';
import type { AutoStart } from './autoStart.ts';

type HandledMembers = Pick<typeof preferenceMembers, 'getAutoStartEnabled' | 'setAutoStartEnabled'>;

export function registerAutoStartChannels(
  hub: Hub,
  { autoStart, logger }: { autoStart: AutoStart; logger: Logger },
): void {
  hub.handle<HandledMembers>(preferenceMembers, {
    getAutoStartEnabled: async () => {
      try {
        return await autoStart.getAutoStartState();
      } catch (error) {
        logger.error('Error getting auto-start status:', error);
        return { enabled: false, requiresApproval: false };
      }
    },
    setAutoStartEnabled: async (_window, enabled) => {
      try {
        await autoStart.setAutoStartEnabled(enabled === true);
        logger.debug('Auto-start setting updated', { enabled });
        return { success: true };
      } catch (error) {
        logger.error('Error setting auto-start:', error);
        return toIpcFailure(error);
      }
    },
  });
}
