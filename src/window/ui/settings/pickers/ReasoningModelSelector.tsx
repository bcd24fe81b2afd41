/*
 * Lets the user choose a cloud provider and one of its language models for a scope. The tab being
 * looked at and the draft are both owned by the parent; picking a model reports provider and model
 * together, while changing tabs leaves the draft alone. Most providers get a key field with a list
 * of cards, whereas OpenRouter and the custom endpoint share a form that works from a base URL.
 * Keys of named providers go straight to the settings, the custom endpoint's key into the draft.
 */
import { Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { API_ENDPOINTS } from '../../../../shared/config/apiEndpoints.ts';
import { cloudProviders } from '../../../../shared/config/modelRegistry/cloudProviders.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { useTinfoilModels } from '../../../speech/useTinfoilModels.ts';
import { Field } from '../../kit/controls/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import { ApiKeyHelpLink, ApiKeyInput } from './ApiKeyInput.tsx';
import { KeyRefusal } from './CredentialFields.tsx';
import { CustomEndpointSettings } from './CustomEndpointSettings.tsx';
import { ModelCardList, type ModelListProps, ProviderTabs, toModelOption } from './modelCards.tsx';
import { type KeyedProvider, keyedProvider, setCredential } from './providerCatalogue.ts';
import { checkKey } from './refusedKeys.ts';

/**
 * "custom" is added by hand because it has no entry in the registry. A stored provider outside
 * this list is shown under openai.
 */
const TABS: readonly string[] = [...cloudProviders.map(({ id }) => id), 'custom'];

/** What the picker holds of a scope until the user confirms it. */
export interface ScopeDraft {
  /**
   * Belongs together with model: the model counts only under the tab of this provider.
   */
  provider: string;
  model: string;
  cloudBaseUrl: string;
  remoteUrl: string;
  customApiKey: string;
}

export interface ScopeDraftProps {
  /**
   * Owned by the parent. Changes are partial, so the parent must merge them and not replace the
   * draft.
   */
  draft: ScopeDraft;
  onChange(change: Partial<ScopeDraft>): void;
}

function ListedProvider({
  provider,
  ...choice
}: Omit<ModelListProps, 'models'> & { provider: KeyedProvider }) {
  const { t } = useTranslation();
  const { id, keyField, consoleUrl } = provider;
  // Taken from the settings and not from the draft, so a key entered here is still there after
  // Cancel.
  const apiKey = useSettingsStore((state) => state[keyField]);
  // Its list is live, and is asked for only while the user looks at it.
  const tinfoil = useTinfoilModels(id === 'tinfoil');
  // Tinfoil's models come from its live hook, those of other providers from the registry; an id
  // found in neither gives an empty list.
  const models =
    id === 'tinfoil' ? tinfoil.models : (cloudProviders.find((listed) => listed.id === id)?.models ?? []);

  // The key is stored first, since the check is given only the provider's id and not the key.
  // Nothing waits for the check, so typing goes on.
  function enterKey(key: string): void {
    setCredential(keyField, key);
    void checkKey(id, 'assistant');
  }

  return (
    <>
      {id === 'corti' && <p className="kit-note">{t('reasoning.corti.euOnly')}</p>}
      <Field label={t('common.apiKey')} aside={<ApiKeyHelpLink url={consoleUrl} />}>
        <ApiKeyInput apiKey={apiKey} setApiKey={enterKey} />
        <KeyRefusal provider={id} />
      </Field>
      <Field
        label={t('common.model')}
        aside={tinfoil.loading && <span className="kit-note">{t('reasoning.tinfoil.refreshingModels')}</span>}
      >
        {tinfoil.error && <ErrorText>{t('reasoning.custom.unableToLoadModels')}</ErrorText>}
        <ModelCardList models={models.map((model) => toModelOption(id, model, t))} {...choice} />
      </Field>
    </>
  );
}

/** The provider that is shown first. */
export const firstTabOf = ({ provider }: ScopeDraft): string =>
  TABS.includes(provider) ? provider : 'openai';

interface ReasoningModelSelectorProps extends ScopeDraftProps {
  /** The provider that the user looks at. He may have picked a model of another one. */
  tab: string;
  /**
   * Reports a look at another provider only; it must not change the picked model.
   */
  onTabChange(tab: string): void;
}

/** A cloud provider and one of its language models. A provider's own key is stored at once; all else is a draft. */
export function ReasoningModelSelector({ draft, onChange, tab, onTabChange }: ReasoningModelSelectorProps) {
  const { t } = useTranslation();
  const { openrouterApiKey, setOpenrouterApiKey } = useSettingsStore();
  // Undefined for the custom tab, which is how pane tells it from the named providers.
  const provider = keyedProvider(tab);
  // With a draft of anthropic and a Claude model, the openai tab gets an empty selection; back on
  // anthropic the same model shows as selected again.
  const model = draft.provider === tab ? draft.model : '';
  // Sends both fields at once, so the draft cannot pair a model with the provider of an earlier
  // pick.
  const setModel = (chosen: string) => onChange({ provider: tab, model: chosen });
  const tabs = TABS.map((id) => ({
    id,
    logo: id,
    name: keyedProvider(id)?.name ?? t('reasoning.custom.providerName'),
  }));

  // Without a named provider the address, key and model are all editable and go into the draft.
  function pane(): ReactNode {
    if (!provider) {
      return (
        <CustomEndpointSettings
          baseUrl={draft.cloudBaseUrl}
          setBaseUrl={(cloudBaseUrl) => onChange({ cloudBaseUrl })}
          defaultBaseUrl={API_ENDPOINTS.OPENAI_BASE}
          apiKey={draft.customApiKey}
          setApiKey={(customApiKey) => onChange({ customApiKey })}
          model={model}
          setModel={setModel}
        />
      );
    }
    // OpenRouter takes the endpoint form too, but with a fixed address and no setter for it, and
    // its key is written to the settings.
    if (tab !== 'openrouter')
      return <ListedProvider provider={provider} selectedModel={model} onModelSelect={setModel} />;
    return (
      <CustomEndpointSettings
        baseUrl={API_ENDPOINTS.OPENROUTER_BASE}
        getKeyUrl={provider.consoleUrl}
        apiKey={openrouterApiKey}
        setApiKey={setOpenrouterApiKey}
        model={model}
        setModel={setModel}
      />
    );
  }

  // The fragment's key remounts the pane for each tab. OpenRouter and custom render the same
  // component in the same place, so without it React would carry the form's inner state from one
  // to the other.
  return (
    <>
      <ProviderTabs
        label={t('settingsView.picker.provider')}
        providers={tabs}
        selectedId={tab}
        onSelect={onTabChange}
      />
      <Fragment key={tab}>{pane()}</Fragment>
    </>
  );
}
