/*
 * Turns what the user enters for a cloud provider or a server of his own into a connection, and
 * writes that to the settings. The form starts from a resumed draft or from the job's present
 * route. `connectionOf` then joins it with typed or stored credentials, `isComplete` tells whether
 * enough is filled in, and `applyProviderStep` stores the result. The job becomes a scope on the
 * way, 'transcription' for dictation and 'reasoning' for the assistant, and that scope decides
 * which settings are written.
 */
import type { ProviderConnectionSettings } from '../../shared/bridge/cloudSpeech.ts';
import { API_ENDPOINTS } from '../../shared/config/apiEndpoints.ts';
import { cloudProviders } from '../../shared/config/modelRegistry/cloudProviders.ts';
import { pickDefaultModelId } from '../../shared/config/modelRegistry/providerDefaultModel.ts';
import { transcriptionProviders } from '../../shared/config/modelRegistry/transcriptionProviders.ts';
import { keyFieldOf, keyForAddress } from '../../shared/config/secretSlots.ts';
import { ensureHttpsScheme } from '../../shared/config/urlUtils.ts';
import { getSettings, jobRoute, type SettingsFields, setResolvedLLMConfig } from '../settings/index.ts';
import type { ProviderStepDraft } from './session.ts';
import type { SetupJob } from './steps.ts';

/**
 * What the speech and the language model registries have in common, so that one form can offer
 * either.
 */
interface OfferedProvider {
  id: string;
  name: string;
  models: ReadonlyArray<{ id: string; name: string }>;
  defaultModel?: string;
}

/** What the user has typed over the stored credentials. */
export interface TypedCredentials {
  /**
   * In all three fields undefined means untouched, and the stored value is used. An empty string
   * means that the user has cleared the field, and it stays empty.
   */
  key?: string;
  clientId?: string;
  clientSecret?: string;
}

/**
 * The typed credentials sit beside the draft's fields and not among them, since a draft is kept in
 * the session and must hold no key.
 */
export interface ProviderForm extends ProviderStepDraft {
  job: SetupJob;
  selfHosted: boolean;
  typed: TypedCredentials;
}

const EMPTY_DRAFT: ProviderStepDraft = {
  selectedProvider: '',
  selectedModel: '',
  baseUrl: '',
  customModel: '',
};

/** With a list of models to choose from. */
const listedProviders = cloudProviders.filter(({ models }) => models.length > 0);

export const providersFor = (job: SetupJob): readonly OfferedProvider[] =>
  job === 'dictation' ? transcriptionProviders : listedProviders;

export const findProvider = (job: SetupJob, providerId: string): OfferedProvider | undefined =>
  providersFor(job).find(({ id }) => id === providerId);

/** Corti's speech service takes a client's id and secret in place of a key. */
export const usesClientCredentials = ({ job, selfHosted, selectedProvider }: ProviderForm): boolean =>
  job === 'dictation' && !selfHosted && selectedProvider === 'corti';

/**
 * Answers null where the present route gives nothing to fill in. Otherwise either the provider's
 * fields or the server's fields are set, and `initialProviderForm` tells the two apart by
 * `baseUrl`.
 */
function savedDraft(job: SetupJob, settings: SettingsFields): ProviderStepDraft | null {
  const { mode, provider, model, address } = jobRoute(
    settings,
    job === 'dictation' ? job : 'chatIntelligence',
  );
  if (mode === 'local') return null;
  if (mode === 'providers' && provider !== 'custom')
    return { ...EMPTY_DRAFT, selectedProvider: provider, selectedModel: model };
  // The setting's untouched default is nobody's server
  if (!address || address === API_ENDPOINTS.TRANSCRIPTION_BASE) return null;
  return { ...EMPTY_DRAFT, baseUrl: address, customModel: model };
}

/** From what the user had entered before he left the step, else from the settings. */
export function initialProviderForm(
  job: SetupJob,
  settings: SettingsFields,
  selfHostedRequested: boolean,
  resumed: ProviderStepDraft = EMPTY_DRAFT,
): ProviderForm {
  // One field with text is enough for the resumed draft to win as a whole. The two sources are not
  // mixed, or a provider from one could meet a model from the other.
  const saved = Object.values(resumed).some(Boolean) ? null : savedDraft(job, settings);
  const { selectedProvider, selectedModel, baseUrl, customModel } = saved ?? resumed;
  // An id that is not offered for this job finds nothing, and the form then opens with no provider
  // selected.
  const provider = findProvider(job, selectedProvider);
  // A model that has left the provider's list gives way to the default, so the form does not open
  // on a choice that the list cannot show.
  const hasModel = provider?.models.some(({ id }) => id === selectedModel);
  // A saved route decides by its address whether the form opens for a server.
  // `selfHostedRequested` counts when there is a resumed draft or nothing at all to start from.
  return {
    job,
    selfHosted: saved ? baseUrl !== '' : selfHostedRequested,
    selectedProvider: provider?.id ?? '',
    selectedModel: hasModel ? selectedModel : pickDefaultModelId(provider),
    baseUrl,
    customModel,
    typed: {},
  };
}

function storedKey({ job, selfHosted, selectedProvider, baseUrl }: ProviderForm, settings: SettingsFields) {
  if (selfHosted) {
    const { customTranscriptionApiKey, chatAgentCustomApiKey } = settings;
    // The address is the one on the form, which may differ from the one in the settings, so the
    // lookup is given both it and the stored key.
    return keyForAddress(job === 'dictation' ? customTranscriptionApiKey : chatAgentCustomApiKey, baseUrl);
  }
  const field = keyFieldOf(selectedProvider);
  return field ? settings[field] : '';
}

/** What is on the screen, as it is tested and then stored. */
export function connectionOf(form: ProviderForm, settings: SettingsFields): ProviderConnectionSettings {
  const { typed } = form;
  const scope = form.job === 'dictation' ? 'transcription' : 'reasoning';
  // `??` and not `||`: a key field that was cleared must not bring the stored key back.
  const apiKey = typed.key ?? storedKey(form, settings);
  if (form.selfHosted) {
    return { scope, provider: 'custom', apiKey, baseUrl: form.baseUrl, model: form.customModel.trim() };
  }
  const chosen = { scope, provider: form.selectedProvider, model: form.selectedModel } as const;
  // A connection by client credentials has no `apiKey` property at all. `isComplete` relies on
  // that to know which credentials to ask for, while an empty key still means that a key is
  // expected.
  if (!usesClientCredentials(form)) return { ...chosen, apiKey };
  return {
    ...chosen,
    clientId: typed.clientId ?? settings.cortiClientId,
    clientSecret: typed.clientSecret ?? settings.cortiClientSecret,
    environment: settings.cortiEnvironment,
    tenant: settings.cortiTenant,
  };
}

export function isComplete(connection: ProviderConnectionSettings): boolean {
  const { provider, model, baseUrl, apiKey, clientId, clientSecret } = connection;
  // A custom server needs an address and a model but no key: with `apiKey` '' it is complete. A
  // listed provider with `apiKey` '' is not, and one without `apiKey` needs both the client's id
  // and secret. Text of blanks alone counts as missing.
  const credentials = apiKey === undefined ? [clientId, clientSecret] : [apiKey];
  return [provider, model, ...(provider === 'custom' ? [baseUrl] : credentials)].every((text) =>
    text?.trim(),
  );
}

function applyServer({ scope, baseUrl = '', model = '', apiKey = '' }: ProviderConnectionSettings): void {
  const settings = getSettings();
  // Both are normalized before the branches, so a key of blanks counts as no key below.
  const [address, key] = [ensureHttpsScheme(baseUrl), apiKey.trim()];
  if (scope === 'reasoning') {
    const server = { remoteUrl: address, customApiKey: key, model };
    setResolvedLLMConfig('chatIntelligence', { ...server, mode: 'self-hosted', provider: 'custom' });
    return;
  }
  settings.switchCloudTranscriptionProvider('dictation', 'custom');
  // Only the custom provider sends a key, and an address for the keyless way would win over it.
  settings.setRemoteTranscriptionUrl(key ? '' : address);
  // The same server is stored in one of two places: with a key as the custom cloud provider,
  // without one as a remote server of the OpenAI-compatible type.
  if (key) {
    settings.updateTranscriptionSettings({
      cloudTranscriptionBaseUrl: address,
      cloudTranscriptionModel: model,
    });
    settings.setCustomTranscriptionApiKey(key, address);
  } else {
    settings.setRemoteTranscriptionModel(model);
    settings.setRemoteTranscriptionType('openai-compatible');
  }
}

/** For its job alone. */
export function applyProviderStep(connection: ProviderConnectionSettings): void {
  const { scope, provider, model = '', apiKey, clientId, clientSecret } = connection;
  if (provider === 'custom') {
    applyServer(connection);
    return;
  }
  const settings = getSettings();
  // A provider without a key field of its own gives undefined here, and the spread below then adds
  // no key.
  const field = keyFieldOf(provider);
  settings.updateApiKeys({
    ...(field && { [field]: apiKey?.trim() }),
    cortiClientId: clientId?.trim(),
    cortiClientSecret: clientSecret?.trim(),
  });
  if (scope === 'reasoning') {
    settings.switchReasoningProvider('chatIntelligence', provider, model);
    // The counterpart of the 'self-hosted' mode that `applyServer` writes for the same job.
    setResolvedLLMConfig('chatIntelligence', { mode: 'providers', model });
  } else {
    settings.switchCloudTranscriptionProvider('dictation', provider);
    settings.setCloudTranscriptionModel(model);
  }
}
