import type { InferenceScopeRow } from '../config/inferenceScopes.ts';

type ModelKey = InferenceScopeRow['storeKeys']['model'];
type SelectionSettings = Readonly<Record<ModelKey | InferenceScopeRow['storeKeys']['mode'], string>>;

/** The settings that name a local model which is not on this computer. In every other mode they name a remote one. */
export const findStaleLocalModelKeys = (
  scopes: readonly InferenceScopeRow[],
  settings: SelectionSettings,
  isInstalled: (model: string) => boolean,
): ModelKey[] =>
  scopes
    .map(({ storeKeys }) => storeKeys)
    .filter(
      ({ mode, model }) => settings[mode] === 'local' && settings[model] && !isInstalled(settings[model]),
    )
    .map(({ model }) => model);
