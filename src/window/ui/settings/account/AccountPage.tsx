import { useTranslation } from 'react-i18next';
import { ProductMark, SettingsCardSection, SettingsPageHeader } from '../shared/index.ts';

export function AccountPage() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.account')}
        description={t('settingsView.account.description')}
      />
      <SettingsCardSection id="account">
        <div className="settings-hero">
          <ProductMark large />
          <p className="text-muted-foreground">{t('settingsPage.account.unavailable')}</p>
        </div>
      </SettingsCardSection>
    </>
  );
}
