import { uiLanguageMembers } from '../../../shared/bridge/application.ts';
import { preferenceMembers } from '../../../shared/bridge/preferences.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { changeLanguage } from '../../core/i18nMain.ts';
import { type LocalServer, planStartup } from './startupPreferences.ts';

interface PreferenceChannelNeeds {
  environment: EnvironmentManager;
  logger: Logger;
  /** Every window says what it needs when it opens, also while a meeting or an upload uses a server. */
  servers: Partial<Record<LocalServer, { stopServerUnlessInUse(): Promise<void> }>>;
  /** Between two of its batches a speech server looks idle. */
  isMeetingRunning(): boolean;
  /** Titles and menus that are on the screen take up the new language. */
  refreshLocalizedUi(): void;
}

/** What the windows' settings leave with the service for its next start. */
export function registerPreferenceChannels(hub: Hub, needs: PreferenceChannelNeeds): void {
  const { environment, logger, servers, refreshLocalizedUi } = needs;
  hub.handle<Pick<typeof preferenceMembers, 'syncStartupPreferences'>>(preferenceMembers, {
    syncStartupPreferences: (_window, preferences) => {
      const { settings, unneeded } = planStartup(preferences);
      environment.syncStartupEnv(settings);
      for (const name of unneeded) {
        if (name !== 'llama' && needs.isMeetingRunning()) continue;
        const change = name === 'llama' || preferences.useLocalWhisper ? 'provider' : 'cloud';
        servers[name]?.stopServerUnlessInUse().catch((error) => {
          logger.error(`Failed to stop ${name}-server on ${change} switch`, error);
        });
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
