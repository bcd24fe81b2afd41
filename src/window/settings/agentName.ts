import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { SettingsKeeper } from './settingsKeeper.ts';

/** What the user calls the assistant. */
export const getAgentName = (storage: Storage = localStorage): string =>
  storage.getItem('agentName') || PRODUCT_NAME;

/** Speech recognition spells right only what the dictionary holds. */
export function ensureAgentNameInDictionary({ state, storage }: SettingsKeeper): void {
  const name = getAgentName(storage);
  const same = (word: string) => word.trim().toLowerCase() === name.trim().toLowerCase();
  if (!state.customDictionary.some(same)) state.updateCustomDictionary({ add: [name] });
}
