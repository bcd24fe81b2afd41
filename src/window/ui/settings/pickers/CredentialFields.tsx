/*
 * Draws the entry fields that a provider's catalogue entry asks for and writes what is entered
 * straight to the settings store. `CredentialFields` makes one labelled control per credential,
 * and `CredentialControl` picks its kind by `input`. A secret is also checked with the provider
 * after it is stored, and `KeyRefusal` below the fields shows when the key was turned down.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { providerHasKey, useSettingsStore } from '../../../settings/index.ts';
import { Field } from '../../kit/controls/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import { SettingsCodeInput, SettingsSelect } from '../shared/index.ts';
import { ApiKeyInput } from './ApiKeyInput.tsx';
import { type KeyedProvider, type ProviderCredentialField, setCredential } from './providerCatalogue.ts';
import { checkKey, useRefusedKeys } from './refusedKeys.ts';

/** What the provider says of the key that was entered last, where it takes it for wrong. */
export function KeyRefusal({ provider }: { provider: string }) {
  // Both conditions are needed: a refusal may still be on record after the key was removed, and
  // then there is nothing left to complain about.
  const { t } = useTranslation();
  const isRefused = useRefusedKeys((refused) => refused[provider]);
  const hasKey = useSettingsStore((state) => providerHasKey(state, provider));
  return (
    isRefused && hasKey && <ErrorText>{t('onboarding.rehaul.provider.errors.credentialsRejected')}</ErrorText>
  );
}

function CredentialControl({
  provider,
  field: { key, input, options = [], placeholder },
  label,
}: {
  provider: string;
  field: ProviderCredentialField;
  label: string;
}) {
  const value = useSettingsStore((state) => state[key]);
  const write = (text: string) => setCredential(key, text);
  // The order matters: `checkKey` is not handed the key, so the new one has to be in the settings
  // first. Nobody waits for the check, and the field stays usable meanwhile.
  const writeSecret = (text: string) => {
    write(text);
    void checkKey(provider, 'dictation');
  };
  switch (input) {
    case 'secret':
      return <ApiKeyInput ariaLabel={label} apiKey={value} setApiKey={writeSecret} />;
    // With nothing stored the first option is displayed, but it is not written until the user
    // picks a value.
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
    // Writes at every keystroke, unlike a secret, which arrives once when its editing ends.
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
  const fields = provider.credentials.map((field, index) => {
    const label = t(field.labelKey ?? 'common.apiKey');
    return (
      <Field key={field.key} label={label} aside={index === 0 && aside}>
        <CredentialControl provider={provider.id} field={field} label={label} />
      </Field>
    );
  });
  return (
    <>
      {fields}
      <KeyRefusal provider={provider.id} />
    </>
  );
}
