import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { forMachine } from '../../../machine.ts';
import { getSettings, providerHasKey, useSettingsStore } from '../../../settings/index.ts';
import { jobsAtProvider } from '../../../settings/jobs/jobLanes.ts';
import { jobLabels } from '../../../settings/jobs/jobs.ts';
import { useKeysAreKept } from '../../../settings/useKeysAreKept.ts';
import { Button } from '../../kit/controls/index.ts';
import { SuccessNote, TextLink } from '../../kit/texts/index.ts';
import { ApiKeyHelpLink } from '../pickers/ApiKeyInput.tsx';
import { CredentialFields, KeyRefusal } from '../pickers/CredentialFields.tsx';
import { type KeyedProvider, PROVIDER_KEY_CATALOGUE, setCredential } from '../pickers/providerCatalogue.ts';
import { useRefusedKeys } from '../pickers/refusedKeys.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import { SettingsButton, SettingsPageSection, SettingsSheet, SheetActions } from '../shared/index.ts';
import { ModelListRow, ShortenedCard } from './ModelListRow.tsx';

const providerLine = ({ id }: KeyedProvider, t: TFunction): string =>
  t(`settingsView.models.providerLines.${id}`);

function ProviderKeySheet({ provider, onClose }: { provider: KeyedProvider | null; onClose(): void }) {
  const { t } = useTranslation();
  const { confirm } = useSettingsNavigation();
  const isConnected = useSettingsStore((state) => provider !== null && providerHasKey(state, provider.id));

  function removeKey(removed: KeyedProvider): void {
    for (const { key, input } of removed.credentials) if (input === 'secret') setCredential(key, '');
    onClose();
  }

  function askToRemoveKey(removed: KeyedProvider): void {
    const jobs = jobsAtProvider(getSettings(), removed.id);
    if (jobs.length === 0) {
      removeKey(removed);
      return;
    }
    confirm({
      title: t('settingsView.models.removeKey'),
      description: t('settingsView.models.deleteInUse', { jobs: jobLabels(jobs, t) }),
      confirmText: t('settingsView.models.removeKey'),
      variant: 'destructive',
      onConfirm: () => removeKey(removed),
    });
  }

  return (
    <SettingsSheet
      open={provider !== null}
      onOpenChange={onClose}
      width={480}
      firstPress="[data-missing]"
      eyebrow={t('settingsView.models.providers')}
      title={provider?.name ?? ''}
      description={provider ? providerLine(provider, t) : undefined}
      footer={
        <>
          {provider && isConnected && (
            <TextLink onClick={() => askToRemoveKey(provider)}>{t('settingsView.models.removeKey')}</TextLink>
          )}
          <SheetActions>
            <Button onClick={onClose}>{t('settingsView.picker.done')}</Button>
          </SheetActions>
        </>
      }
    >
      {provider && (
        <CredentialFields provider={provider} aside={<ApiKeyHelpLink url={provider.consoleUrl} />} />
      )}
    </SettingsSheet>
  );
}

export function ProvidersSection() {
  const { t } = useTranslation();
  const state = useSettingsStore();
  const refused = useRefusedKeys();
  const [edited, setEdited] = useState<KeyedProvider | null>(null);
  const connected = PROVIDER_KEY_CATALOGUE.filter(({ id }) => providerHasKey(state, id));
  const areKept = useKeysAreKept(connected.length > 0);
  const keptWhere = t(forMachine('settingsView.models.keysMac', 'settingsView.models.keysComputer'));

  const rows = [...new Set([...connected, ...PROVIDER_KEY_CATALOGUE])].map((provider) => {
    const isConnected = connected.includes(provider);
    const keyAction = isConnected ? 'settingsView.models.editKey' : 'settingsView.models.addKey';
    const controls = (
      <>
        {isConnected && !refused[provider.id] && (
          <SuccessNote>{t('settingsView.models.connected')}</SuccessNote>
        )}
        <KeyRefusal provider={provider.id} />
        <SettingsButton
          variant={isConnected ? 'ghost' : 'outline'}
          aria-label={`${t(keyAction)}: ${provider.name}`}
          onClick={() => setEdited(provider)}
        >
          {t(keyAction)}
        </SettingsButton>
      </>
    );
    return (
      <ModelListRow key={provider.id} logo={provider.id} name={provider.name} trailing={controls}>
        {providerLine(provider, t)}
      </ModelListRow>
    );
  });

  return (
    <SettingsPageSection
      id="providers"
      label={t('settingsView.models.providers')}
      meta={areKept ? keptWhere : t('settingsView.models.keysNotKept')}
    >
      <ShortenedCard rows={rows} />
      <ProviderKeySheet provider={edited} onClose={() => setEdited(null)} />
    </SettingsPageSection>
  );
}
