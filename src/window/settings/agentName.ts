import { PRODUCT_NAME } from '../../shared/brand.ts';
import type { SettingsKeeper } from './settingsKeeper.ts';

/** What the user calls the assistant. */
export const getAgentName = (storage: Storage = localStorage): string =>
  storage.getItem('agentName') || PRODUCT_NAME;

/** A change, never a whole list: a list would wipe out words that another window has just added. */
export function changesForAgentName(dictionary: readonly string[], newName: string, oldName = newName) {
  const keyOf = (word: string) => word.trim().toLowerCase();
  const stored = (name: string) => dictionary.find((word) => keyOf(name) && keyOf(word) === keyOf(name));
  const storedOld = keyOf(oldName) === keyOf(newName) ? undefined : stored(oldName);
  return {
    add: newName.trim() && !stored(newName) ? [newName.trim()] : [],
    remove: storedOld ? [storedOld] : [],
  };
}

/** Speech recognition spells right only what the dictionary holds. */
export function ensureAgentNameInDictionary({ state, storage }: SettingsKeeper): void {
  const change = changesForAgentName(state.customDictionary, getAgentName(storage));
  if (change.add.length > 0) state.updateCustomDictionary(change);
}
