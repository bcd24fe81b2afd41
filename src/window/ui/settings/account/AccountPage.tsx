/*
 * Stacks the account, sync and team sections under one header. Sync is mounted only while the
 * account store reports accounts as available; the other two deal with that case themselves.
 */
import { useTranslation } from 'react-i18next';
import { useAccountState } from '../../../account/accountStore.ts';
import { SettingsPageHeader } from '../shared/index.ts';
import { AccountSection } from './AccountSection.tsx';
import { SyncSection } from './SyncSection.tsx';
import { TeamSection } from './TeamSection.tsx';

export function AccountPage() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.account')}
        description={t('settingsView.account.description')}
      />
      <AccountSection />
      {useAccountState().available && <SyncSection />}
      <TeamSection />
    </>
  );
}
