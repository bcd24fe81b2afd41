/*
 * Lets the user enter the address and key of a server and choose among the models it reports. What
 * is typed as an address stays a draft in `CustomEndpointSettings` until Enter, leaving the field
 * or the button applies it; the address, key and model themselves belong to the caller and are
 * changed through its setters. `useEndpointModels` asks the server at the normalized address, and
 * its probe feeds both the status line and the model list. While a draft differs from the stored
 * address, both give way to a hint, since they would speak of the old server.
 */
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  API_ENDPOINTS,
  buildApiUrl,
  LIST_SEARCH_THRESHOLD,
  normalizeBaseUrl,
} from '../../../../shared/config/apiEndpoints.ts';
import { isSavedKeyPlaceholder, keyForAddress } from '../../../../shared/config/secretSlots.ts';
import { hostOf, withLikelyScheme } from '../../../../shared/config/urlUtils.ts';
import {
  type EndpointModel,
  type EndpointProbe,
  useEndpointModels,
} from '../../../settings/models/endpointModels.ts';
import { Field } from '../../kit/controls/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { ErrorText, WarningText } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { SettingsButton, SettingsCodeInput } from '../shared/index.ts';
import { ApiKeyHelpLink, ApiKeyInput } from './ApiKeyInput.tsx';
import { ModelCardList, type ModelListProps } from './modelCards.tsx';
import { SearchableModelList } from './SearchableModelList.tsx';

/**
 * Texts for the failures that carry no message of their own. The remaining kind, `refused`, shows
 * the server's message, or a general text where that is empty.
 */
const FAILURES = {
  'no-protocol': 'reasoning.custom.endpointWithProtocol',
  insecure: 'reasoning.custom.httpsRequired',
  unauthorized: 'reasoning.custom.endpointUnauthorized',
};

const EXAMPLES = `${API_ENDPOINTS.OPENROUTER_BASE} (OpenRouter), https://api.together.xyz/v1 (Together)`;

function ProbeStatus({
  probe,
  loading,
  hasChoice,
}: {
  probe: EndpointProbe | null;
  loading: boolean;
  hasChoice: boolean;
}) {
  const { t } = useTranslation();
  // Loading is tested first, so an earlier result is not reported while a new request is under
  // way.
  if (loading) {
    return (
      <p role="status" className="kit-note flex items-center gap-2">
        <Spinner />
        {t('reasoning.custom.fetchingModels')}
      </p>
    );
  }
  if (!probe) return <WarningText>{t('reasoning.custom.enterEndpoint')}</WarningText>;
  if ('failure' in probe) {
    const text =
      probe.failure === 'refused'
        ? probe.message || t('reasoning.custom.unableToLoadModels')
        : t(FAILURES[probe.failure]);
    return <ErrorText>{text}</ErrorText>;
  }
  // A server that answers with an empty list is no failure, but it gets a warning. With models to
  // offer, the hint to pick one shows just while none is chosen.
  if (probe.models.length === 0) return <WarningText>{t('reasoning.custom.noModels')}</WarningText>;
  return !hasChoice && <p className="kit-note">{t('reasoning.custom.selectModelHint')}</p>;
}

function EndpointModelList({
  models,
  ...choice
}: Omit<ModelListProps, 'models'> & { models: readonly EndpointModel[] }) {
  const { t } = useTranslation();
  // The owner stands in where a model has no description. With neither, the row goes without a
  // second line.
  const options = useMemo(
    () =>
      models.map(({ id, description, ownedBy }) => ({
        value: id,
        label: id,
        description: description ?? (ownedBy && t('reasoning.custom.ownerLabel', { owner: ownedBy })),
      })),
    [models, t],
  );
  // A list of exactly the threshold's length is still shown as cards; one more brings the search
  // box. An empty list draws nothing, as `ProbeStatus` has already said so.
  if (options.length > LIST_SEARCH_THRESHOLD) return <SearchableModelList models={options} {...choice} />;
  return options.length > 0 && <ModelCardList truncateDescription models={options} {...choice} />;
}

interface AddressFieldProps {
  address: string;
  placeholder: string;
  /** Under the address, in place of the examples. */
  help?: string;
  onType(address: string): void;
  onDone(): void;
}

/**
 * `onDone` can fire twice for one entry, at Enter and again when the field loses focus. The caller
 * has to bear that, and `applyTyped` does: after the first call there is no draft left.
 */
function AddressField({ address, placeholder, help, onType, onDone }: AddressFieldProps) {
  const { t } = useTranslation();
  return (
    <Field label={t('reasoning.custom.endpointTitle')}>
      {(id) => (
        <>
          <SettingsCodeInput
            id={id}
            placeholder={placeholder}
            value={address}
            onChange={(event) => onType(event.target.value)}
            onKeyDown={(event) => event.key === 'Enter' && onDone()}
            onBlur={onDone}
          />
          <p className="kit-note">
            {help ?? (
              <RichTranslation
                text="reasoning.custom.endpointExamples"
                nodes={{ addresses: <bdi dir="ltr">{EXAMPLES}</bdi> }}
              />
            )}
          </p>
        </>
      )}
    </Field>
  );
}

interface KeyFieldProps {
  apiKey: string;
  setApiKey(key: string): void;
  address?: string;
  /** The page where a key is made. A provider that has one needs a key. */
  getKeyUrl?: string;
}

/**
 * `getKeyUrl` decides between two forms: with it the key counts as required, with a link and a
 * warning while it is blank; without it the label calls the key optional and a help text explains
 * it.
 */
function KeyField({ apiKey, setApiKey, address, getKeyUrl }: KeyFieldProps) {
  const { t } = useTranslation();
  const label = getKeyUrl ? t('common.apiKey') : t('reasoning.custom.apiKeyOptional');
  return (
    <Field label={label} aside={getKeyUrl && <ApiKeyHelpLink url={getKeyUrl} />}>
      <ApiKeyInput
        ariaLabel={label}
        apiKey={apiKey}
        setApiKey={setApiKey}
        address={address}
        helpText={getKeyUrl ? undefined : t('reasoning.custom.apiKeyHelp')}
      />
      {getKeyUrl && !apiKey.trim() && <WarningText>{t('reasoning.custom.keyRequiredHint')}</WarningText>}
    </Field>
  );
}

interface CustomEndpointSettingsProps extends KeyFieldProps, Pick<AddressFieldProps, 'help'> {
  baseUrl: string;
  /** Without it the address is fixed, and its field is not shown. */
  setBaseUrl?(address: string): void;
  model: string;
  setModel(model: string): void;
  /** Offers a way back to this address. */
  defaultBaseUrl?: string;
  baseUrlPlaceholder?: string;
}

/** The address and key of an OpenAI-compatible server, and the models that it says it has. */
export function CustomEndpointSettings({
  baseUrl,
  setBaseUrl,
  model,
  setModel,
  defaultBaseUrl,
  baseUrlPlaceholder = API_ENDPOINTS.OPENAI_BASE,
  help,
  ...keyField
}: CustomEndpointSettingsProps) {
  const { t } = useTranslation();
  // Null means that there is no draft and the field follows `baseUrl`. An empty string is a draft
  // too: the user has cleared the box, and it must stay clear.
  const [typed, setTyped] = useState<string | null>(null);
  // Taken once, when the component mounts, so that the saved key can be put back after the address
  // has moved to another host. A key that is still plain text is not remembered here, and an empty
  // string takes its place.
  const [savedKey] = useState(() => (isSavedKeyPlaceholder(keyField.apiKey) ? keyField.apiKey : ''));
  const base = normalizeBaseUrl(baseUrl);
  // The key passes through `keyForAddress`, so that one saved for another server does not go along
  // to this address.
  const endpoint = { base, apiKey: keyForAddress(keyField.apiKey, base), isExact: !setBaseUrl };
  // The hook may report a better address than the one it was given. It is stored like a typed one,
  // except where the address is fixed and there is no setter.
  const { probe, loading, refresh } = useEndpointModels(endpoint, (better) => setBaseUrl?.(better));
  // Compared without outer spaces, so a space typed after the address is no edit and does not hide
  // the models.
  const isEdited = typed !== null && typed.trim() !== baseUrl.trim();
  const refreshLabel = isEdited ? t('reasoning.custom.applyAndRefresh') : t('common.refresh');

  // Going to the default address, or leaving a server that has listed its models, is a deliberate
  // move: if the host differs, the key falls back to `savedKey`. After a failed probe the key
  // stays, so a user who entered a key and then corrects the host need not enter it again. The
  // host is compared with `base` before the new address is stored.
  function apply(address: string): void {
    // A slip in the address is mended without a word on the key, but a server that has answered was no slip
    const isSlip = address !== defaultBaseUrl && !(probe && 'models' in probe);
    if (!isSlip && hostOf(address) !== hostOf(base)) keyField.setApiKey(savedKey);
    // Dropping the draft makes the field show the stored address, with its scheme filled in and
    // normalized.
    setTyped(null);
    setBaseUrl?.(normalizeBaseUrl(withLikelyScheme(address)));
    refresh();
  }

  // Enter or leaving the field does not apply a box that holds nothing but spaces; the draft
  // simply stays.
  function applyTyped(): void {
    if (isEdited && typed.trim()) apply(typed);
  }

  return (
    <>
      {setBaseUrl && (
        <AddressField
          address={typed ?? baseUrl}
          placeholder={baseUrlPlaceholder}
          help={help}
          onType={setTyped}
          onDone={applyTyped}
        />
      )}
      <KeyField {...keyField} address={base} />
      <Field
        label={t('reasoning.availableModels')}
        aside={
          <div className="flex gap-1.5">
            {defaultBaseUrl && (
              <SettingsButton variant="ghost" onClick={() => apply(defaultBaseUrl)}>
                {t('common.reset')}
              </SettingsButton>
            )}
            <SettingsButton
              disabled={loading || !(typed?.trim() || base)}
              onClick={() => (isEdited ? apply(typed) : refresh())}
            >
              {loading ? t('common.loading') : refreshLabel}
            </SettingsButton>
          </div>
        }
      >
        {base && (
          <p className="kit-note wrap-anywhere">
            <RichTranslation
              text="reasoning.custom.query"
              nodes={{ address: <bdi dir="ltr">{buildApiUrl(base, '/models')}</bdi> }}
            />
          </p>
        )}
        {isEdited ? (
          <p className="kit-note">{t('reasoning.custom.modelsReloadHint')}</p>
        ) : (
          <ProbeStatus probe={probe} loading={loading} hasChoice={model !== ''} />
        )}
        {!isEdited && probe && 'models' in probe && (
          <EndpointModelList models={probe.models} selectedModel={model} onModelSelect={setModel} />
        )}
      </Field>
    </>
  );
}
