import { uiLanguageMembers } from '../../../shared/bridge/application.ts';
import { preferenceMembers } from '../../../shared/bridge/preferences.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { EnvironmentManager } from '../environment/environmentManager.ts';
import type { Hub } from '../hub.ts';
import { changeLanguage } from '../i18nMain.ts';
import { toIpcFailure } from '../ipcFailure.ts';
import { type LocalServer, planStartup } from './startupPreferences.ts';

interface AutoStart {
  getAutoStartState():
    | { enabled: boolean; requiresApproval: boolean }
    | Promise<{ enabled: boolean; requiresApproval: boolean }>;
  setAutoStartEnabled(enabled: boolean): void | Promise<void>;
}

interface PreferenceChannelNeeds {
  environment: EnvironmentManager;
  logger: Logger;
  autoStart: AutoStart;
  /** Every window says what it needs when it opens, also while a meeting or an upload uses the server. */
  stopWhenIdle(server: LocalServer): Promise<void>;
  /** Titles and menus that are on the screen take up the new language. */
  refreshLocalizedUi(): void;
}

/** What the windows' settings leave with the service for its next start. */
export function registerPreferenceChannels(hub: Hub, needs: PreferenceChannelNeeds): void {
  const { environment, logger, autoStart, stopWhenIdle, refreshLocalizedUi } = needs;
  hub.handle(preferenceMembers, {
    syncStartupPreferences: (_window, preferences) => {
      const { settings, unneeded } = planStartup(preferences);
      environment.syncStartupEnv(settings);
      for (const server of unneeded) {
        stopWhenIdle(server).catch((error) =>
          logger.error('Failed to stop an unneeded server', { server }, error),
        );
      }
    },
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
        await autoStart.setAutoStartEnabled(enabled);
        return { success: true };
      } catch (error) {
        logger.error('Error setting auto-start:', error);
        return toIpcFailure(error);
      }
    },
  });
  hub.handle(uiLanguageMembers, {
    getUiLanguage: () => environment.getUiLanguage(),
    saveUiLanguage: (_window, language) => environment.saveUiLanguage(language),
    setUiLanguage: (_window, language) => {
      const saved = environment.saveUiLanguage(language);
      changeLanguage(saved.language);
      refreshLocalizedUi();
      return saved;
    },
  });
}
