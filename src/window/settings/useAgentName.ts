import { useCallback, useState } from 'react';
import { PRODUCT_NAME } from '../../shared/brand.ts';
import { changesForAgentName, getAgentName } from './agentName.ts';
import { getSettings } from './settings.ts';

/** Renames the assistant, also in the dictionary, by which speech recognition spells it. A blank name is the default. */
export function setAgentName(name: string): void {
  const oldName = getAgentName();
  const newName = name.trim() || PRODUCT_NAME;
  localStorage.setItem('agentName', newName);
  const { customDictionary, updateCustomDictionary } = getSettings();
  const change = changesForAgentName(customDictionary, newName, oldName);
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
