import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProviderCredentialField } from '../../../../shared/config/providerCredentials.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { Field } from '../../kit/controls/index.ts';
import { SettingsCodeInput, SettingsSelect } from '../shared/index.ts';
import { ApiKeyInput } from './ApiKeyInput.tsx';
import { credentialFieldsOf, type KeyedProvider, setCredential } from './providerCatalogue.ts';

function CredentialControl({
  field: { key, input, options = [], placeholder },
  label,
}: {
  field: ProviderCredentialField;
  label: string;
}) {
  const value = useSettingsStore((state) => state[key]);
  const write = (text: string) => setCredential(key, text);
  switch (input) {
    case 'secret':
      return <ApiKeyInput ariaLabel={label} apiKey={value} setApiKey={write} />;
    case 'select':
      return (
        <div>
          <SettingsSelect
            label={label}
            options={options}
            value={value || options[0]?.value || ''}
            onValueChange={write}
          />
        </div>
      );
    case 'text':
      return (
        <SettingsCodeInput
          aria-label={label}
          placeholder={placeholder}
          value={value}
          onChange={(event) => write(event.target.value)}
        />
      );
  }
}

/** All that one provider wants to know. Every entry is stored at once, for every job. `aside` goes beside the first. */
export function CredentialFields({ provider, aside }: { provider: KeyedProvider; aside?: ReactNode }) {
  const { t } = useTranslation();
  return credentialFieldsOf(provider).map((field, index) => {
    const label = t(field.labelKey ?? 'common.apiKey');
    return (
      <Field key={field.key} label={label} aside={index === 0 && aside}>
        <CredentialControl field={field} label={label} />
      </Field>
    );
  });
}
