import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProviderConnectionSettings } from '../../../../shared/bridge/cloudSpeech.ts';
import { pickDefaultModelId } from '../../../../shared/config/modelRegistry/providerDefaultModel.ts';
import {
  findProvider,
  type ProviderForm,
  providersFor,
  type TypedCredentials,
  usesClientCredentials,
} from '../../../onboarding/providerForm.ts';
import { CodeInput, Field } from '../../kit/controls/index.ts';
import { Select, SelectContent, SelectItem, SelectTrigger } from '../../kit/menus/index.ts';
import { ProviderLogo } from '../../kit/providers/ProviderLogo.tsx';
import { Badge, ExternalTextLink, TextLink } from '../../kit/texts/index.ts';
import { RichTranslation } from '../../kit/texts/RichTranslation.tsx';
import { keyedProvider } from '../../settings/pickers/providerCatalogue.ts';
import { MaskedKeyInput } from './MaskedKeyInput.tsx';

interface ConnectionFieldsProps {
  form: ProviderForm;
  connection: ProviderConnectionSettings;
  onChange(change: Partial<ProviderForm>): void;
}

const LIST_HEIGHT = 'max-h-[min(360px,var(--radix-select-content-available-height))]';

export function ServerFields({ form, connection: { apiKey = '' }, onChange }: ConnectionFieldsProps) {
  const { t } = useTranslation();
  const [wantsKey, setWantsKey] = useState(false);
  const showsKey = wantsKey || apiKey !== '' || form.typed.key !== undefined;
  return (
    <>
      <Field
        label={t('onboarding.rehaul.provider.serverAddress')}
        aside={
          !showsKey && (
            <TextLink onClick={() => setWantsKey(true)}>{t('onboarding.rehaul.provider.addKey')}</TextLink>
          )
        }
      >
        {(id) => (
          <CodeInput
            id={id}
            placeholder={t('onboarding.rehaul.provider.endpointPlaceholder')}
            value={form.baseUrl}
            onChange={({ target }) => onChange({ baseUrl: target.value })}
          />
        )}
      </Field>
      <Field
        label={t('onboarding.rehaul.provider.modelLabel')}
        aside={
          <TextLink onClick={() => onChange({ selfHosted: false, typed: {} })}>
            {t('onboarding.rehaul.provider.useProvider')}
          </TextLink>
        }
      >
        {(id) => (
          <CodeInput
            id={id}
            placeholder={t('onboarding.rehaul.provider.modelIdPlaceholder')}
            value={form.customModel}
            onChange={({ target }) => onChange({ customModel: target.value })}
          />
        )}
      </Field>
      {showsKey && (
        <Field label={t('onboarding.rehaul.provider.optionalKey')}>
          {(id) => (
            <MaskedKeyInput
              id={id}
              autoFocus={wantsKey}
              placeholder={t('onboarding.rehaul.provider.optional')}
              value={apiKey}
              onChange={(key) => onChange({ typed: { key } })}
            />
          )}
        </Field>
      )}
    </>
  );
}

function KeyConsoleLink({ provider }: { provider: string }) {
  const url = keyedProvider(provider)?.consoleUrl;
  if (!url) return null;
  const link = <ExternalTextLink url={url}>{new URL(url).hostname.replace(/^www\./, '')}</ExternalTextLink>;
  return (
    <span className="text-muted-foreground">
      <RichTranslation
        text="onboarding.rehaul.provider.getKeyAt"
        nodes={{ site: <bdi dir="ltr">{link}</bdi> }}
      />
    </span>
  );
}

function Credentials({ form, connection, onChange }: ConnectionFieldsProps) {
  const { t } = useTranslation();
  const { provider, apiKey = '', clientId = '', clientSecret = '' } = connection;
  const typeInto = (name: keyof TypedCredentials) => (text: string) =>
    onChange({ typed: { ...form.typed, [name]: text } });
  if (usesClientCredentials(form)) {
    return (
      <div className="grid grid-cols-2 gap-3">
        <Field label={t('onboarding.rehaul.provider.clientId')}>
          {(id) => (
            <CodeInput
              id={id}
              value={clientId}
              onChange={({ target }) => typeInto('clientId')(target.value)}
            />
          )}
        </Field>
        <Field label={t('onboarding.rehaul.provider.clientSecret')}>
          {(id) => <MaskedKeyInput id={id} value={clientSecret} onChange={typeInto('clientSecret')} />}
        </Field>
      </div>
    );
  }
  return (
    <Field label={t('onboarding.rehaul.provider.apiKey')} aside={<KeyConsoleLink provider={provider} />}>
      {(id) => (
        <MaskedKeyInput
          id={id}
          disabled={!provider}
          placeholder={t('onboarding.rehaul.provider.apiKeyPlaceholder')}
          value={apiKey}
          onChange={typeInto('key')}
        />
      )}
    </Field>
  );
}

const Chosen = ({ name, logo, placeholder }: { name?: string; logo?: string; placeholder: string }) => (
  <span className={`me-auto flex min-w-0 items-center gap-2 ${name ? '' : 'text-muted-foreground'}`}>
    {logo && <ProviderLogo id={logo} />}
    <bdi className="truncate">{name || placeholder}</bdi>
  </span>
);

export function ProviderFields(props: ConnectionFieldsProps) {
  const { t } = useTranslation();
  const { form, onChange } = props;
  const provider = findProvider(form.job, form.selectedProvider);
  const modelName = provider?.models.find(({ id }) => id === form.selectedModel)?.name ?? form.selectedModel;
  const choose = (id: string) =>
    onChange({
      selectedProvider: id,
      selectedModel: pickDefaultModelId(findProvider(form.job, id)),
      typed: {},
    });
  return (
    <>
      <Field
        label={t('onboarding.rehaul.provider.providerLabel')}
        aside={
          <TextLink onClick={() => onChange({ selfHosted: true, typed: {} })}>
            {t('onboarding.rehaul.provider.useServer')}
          </TextLink>
        }
      >
        {(fieldId) => (
          <Select value={form.selectedProvider} onValueChange={choose}>
            <SelectTrigger id={fieldId}>
              <Chosen
                name={provider?.name}
                logo={provider?.id}
                placeholder={t('onboarding.rehaul.provider.providerPlaceholder')}
              />
            </SelectTrigger>
            <SelectContent className={LIST_HEIGHT}>
              {providersFor(form.job).map(({ id, name }) => (
                <SelectItem key={id} value={id} textValue={name}>
                  <span className="flex items-center gap-2">
                    <ProviderLogo id={id} />
                    {name}
                    {id === 'corti' && <Badge>{t('onboarding.rehaul.provider.clinical')}</Badge>}
                  </span>
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
      </Field>
      <Field label={t('onboarding.rehaul.provider.modelLabel')}>
        {(fieldId) => (
          <Select
            value={form.selectedModel}
            disabled={!provider}
            onValueChange={(selectedModel) => onChange({ selectedModel })}
          >
            <SelectTrigger id={fieldId}>
              <Chosen name={modelName} placeholder={t('onboarding.rehaul.provider.modelPlaceholder')} />
            </SelectTrigger>
            <SelectContent className={LIST_HEIGHT}>
              {provider?.models.map(({ id, name }) => (
                <SelectItem key={id} value={id}>
                  {name}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
      </Field>
      <Credentials {...props} />
    </>
  );
}
