import { useState } from 'react';
import { getSettings, selectResolvedLLMConfig, setResolvedLLMConfig } from '../../../settings/index.ts';
import { ReasoningModelSelector, type ScopeDraft } from '../../settings/pickers/ReasoningModelSelector.tsx';

const SCOPE = 'dictationCleanup';

function storedDraft(): ScopeDraft {
  const {
    mode,
    provider,
    model,
    cloudBaseUrl = '',
    remoteUrl = '',
    customApiKey = '',
  } = selectResolvedLLMConfig(getSettings(), SCOPE);
  const choice = mode === 'providers' ? { provider, model } : { provider: '', model: '' };
  return { ...choice, cloudBaseUrl, remoteUrl, customApiKey };
}

/** Picks the model that actions fall back to. What the user had stays until a provider and a model are both chosen. */
export function CleanupModelChoice() {
  const [draft, setDraft] = useState(storedDraft);
  const change = (changed: Partial<ScopeDraft>) => {
    const next = { ...draft, ...changed };
    setDraft(next);
    if (next.provider && next.model)
      setResolvedLLMConfig(SCOPE, { ...next, mode: 'providers', cloudMode: 'byok' });
  };
  return <ReasoningModelSelector draft={draft} onChange={change} />;
}
