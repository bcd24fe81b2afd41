import { shallow } from 'zustand/shallow';
import type { StartupPreferences } from '../../../shared/bridge/preferences.ts';
import { jobRoute } from '../jobRoute.ts';
import type { SettingsKeeper } from '../settingsKeeper.ts';
import type { SettingsFields } from '../settingsState.ts';
import type { StoredSettings } from '../table/index.ts';

const retentionOf = (settings: StoredSettings) => ({
  audioRetentionDays: settings.audioRetentionDays,
  transcriptRetentionDays: settings.transcriptRetentionDays,
  dataRetentionEnabled: settings.dataRetentionEnabled,
});

function startupPreferencesOf(settings: SettingsFields): StartupPreferences {
  const dictation = jobRoute(settings, 'dictation');
  const cleanup = jobRoute(settings, 'dictationCleanup');
  const agent = jobRoute(settings, 'dictationAgent');
  return {
    useLocalWhisper: dictation.mode === 'local',
    localTranscriptionProvider: settings.localTranscriptionProvider,
    model: dictation.mode === 'local' ? dictation.model : undefined,
    language: settings.preferredLanguage || undefined,
    spokenLanguages: settings.spokenLanguages,
    useCleanupModel: settings.useCleanupModel,
    cleanupMode: cleanup.mode,
    cleanupModel: cleanup.model,
    useDictationAgent: settings.useDictationAgent,
    dictationAgentMode: agent.mode,
    dictationAgentModel: agent.model,
  };
}

/** Sends what is picked from the settings now, and again whenever it has changed. */
function send<Picked extends object>(
  { store, state }: SettingsKeeper,
  pick: (settings: SettingsFields) => Picked,
  tell: (picked: Picked) => void,
): void {
  let told = pick(state);
  tell(told);
  store.subscribe((settings) => {
    const picked = pick(settings);
    if (shallow(picked, told)) return;
    told = picked;
    tell(picked);
  });
}

/** Else it hears only of changes, and would never learn of what was there before the first start. */
function tellOfPill({ service, state, storage }: SettingsKeeper): void {
  const isStored = (key: keyof StoredSettings) => storage.getItem(key) !== null;
  if (isStored('panelStartPosition')) service.notifyPanelStartPositionChanged(state.panelStartPosition);
  if (isStored('floatingIconAutoHide')) service.notifyFloatingIconAutoHideChanged(state.floatingIconAutoHide);
  if (isStored('startMinimized')) service.notifyStartMinimizedChanged(state.startMinimized);
}

/** The service keeps these for itself: it sweeps old recordings and readies servers while no window is open. */
export function keepServiceTold(settings: SettingsKeeper): void {
  const { service, state, log } = settings;
  service.setAutoLearnEnabled(state.autoLearnCorrections);
  tellOfPill(settings);
  send(settings, retentionOf, service.syncRetentionSettings);
  send(settings, startupPreferencesOf, (preferences) => {
    service
      .syncStartupPreferences(preferences)
      .catch((error: Error) =>
        log.warn('Failed to sync startup preferences', { error: error.message }, 'settings'),
      );
  });
}
