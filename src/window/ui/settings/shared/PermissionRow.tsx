import { useTranslation } from 'react-i18next';
import type { Icon } from '../../kit/icons/index.ts';
import { SettingsButton } from './controls.tsx';
import { SettingsIconTile, SettingsPageRow, type SettingsPageRowProps } from './layout.tsx';
import { SettingsSuccessNote } from './notes.tsx';

interface PermissionRowProps extends Pick<SettingsPageRowProps, 'id' | 'title' | 'description'> {
  icon: Icon;
  granted: boolean;
  onRequest(): void;
}

export function PermissionRow({ icon, granted, onRequest, ...row }: PermissionRowProps) {
  const { t } = useTranslation();
  return (
    <SettingsPageRow {...row} lead={<SettingsIconTile icon={icon} />}>
      {granted ? (
        <SettingsSuccessNote>{t('settingsView.privacy.allowed')}</SettingsSuccessNote>
      ) : (
        <SettingsButton onClick={onRequest}>{t('settingsView.privacy.allow')}</SettingsButton>
      )}
    </SettingsPageRow>
  );
}
