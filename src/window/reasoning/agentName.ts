import { useCallback, useState } from 'react';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import { getAgentName, getSettings } from '../settings/index.ts';

/** A change, never a whole list: a list would wipe out words that another window has just added. */
export function agentNameDictionaryChanges(dictionary: readonly string[], newName: string, oldName: string) {
  const keyOf = (word: string) => word.trim().toLowerCase();
  const stored = (name: string) => dictionary.find((word) => keyOf(name) && keyOf(word) === keyOf(name));
  const storedOld = keyOf(oldName) === keyOf(newName) ? undefined : stored(oldName);
  return {
    add: newName.trim() && !stored(newName) ? [newName.trim()] : [],
    remove: storedOld ? [storedOld] : [],
  };
}

/** Renames the assistant, also in the dictionary, by which speech recognition spells it. A blank name is the default. */
export function setAgentName(name: string): void {
  const oldName = getAgentName();
  const newName = name.trim() || PRODUCT_NAME;
  localStorage.setItem('agentName', newName);
  const { customDictionary, updateCustomDictionary } = getSettings();
  const change = agentNameDictionaryChanges(customDictionary, newName, oldName);
  if (change.add.length + change.remove.length > 0) updateCustomDictionary(change);
}

export function useAgentName(): { agentName: string; setAgentName(name: string): void } {
  const [agentName, show] = useState(() => getAgentName());
  const rename = useCallback((name: string) => {
    setAgentName(name);
    show(getAgentName());
  }, []);
  return { agentName, setAgentName: rename };
}
