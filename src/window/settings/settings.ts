import type { InferenceScope } from '../../shared/config/inferenceScopes.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import * as languageModels from './languageModelActions.ts';
import { migrateStorage } from './migrations/migrateStorage.ts';
import { sweepRetiredPromptOverrides } from './migrations/retiredPrompts.ts';
import { selectResolvedLLMConfig } from './resolvedConfig.ts';
import { SettingsKeeper } from './settingsKeeper.ts';
import { followChanges } from './startup/followChanges.ts';
import { startupExchange } from './startup/startupExchange.ts';
import type { SettingKey, StoredSettings } from './table/index.ts';

migrateStorage(localStorage, logger);

/** This window's settings, whole as soon as this module is loaded. */
export const settings = new SettingsKeeper({ storage: localStorage, service: bridge, log: logger });

followChanges(settings);
sweepRetiredPromptOverrides(settings).catch((error: Error) =>
  logger.warn('Retired prompt sweep failed', { error: error.message }, 'settings'),
);

export const useSettingsStore = settings.store;
export const getSettings = useSettingsStore.getState;

let exchange: Promise<void> | undefined;

/** Brings this window and the service in step. Only the first call does anything. */
export function initializeSettings(): Promise<void> {
  exchange ??= startupExchange(settings);
  return exchange;
}

type TextSetting = { [Key in SettingKey]: string extends StoredSettings[Key] ? Key : never }[SettingKey];
export const setStringSetting = (setting: TextSetting, value: string): void => {
  settings.keep({ [setting]: value });
};

export const getEffectiveCleanupModel = (): string =>
  selectResolvedLLMConfig(settings.state, 'dictationCleanup').model;

export const setResolvedLLMConfig = (scope: InferenceScope, change: languageModels.ScopeChange): void =>
  languageModels.setResolvedLLMConfig(settings, scope, change);

export const clearMissingLocalModelSelections = (isInstalled: (model: string) => boolean): void =>
  languageModels.clearMissingLocalModelSelections(settings, isInstalled);

/** Settles when the service holds every key typed so far. A request that needs one waits for it. */
export const flushPendingSecretWrites = (): Promise<void> => settings.secretKeys.flush();
