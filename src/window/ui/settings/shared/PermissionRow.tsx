/*
 * Draws a card row for one permission: a note once `granted` is true, and until then a button that
 * calls `onRequest`. It holds no state, so the button gives way to the note only when the parent
 * passes a new `granted`.
 */
import { useTranslation } from 'react-i18next';
import { CardRow, type CardRowProps, IconTile } from '../../kit/cards/index.ts';
import type { Icon } from '../../kit/icons/index.ts';
import { SuccessNote } from '../../kit/texts/index.ts';
import { SettingsButton } from './controls.tsx';

interface PermissionRowProps extends Pick<CardRowProps, 'id' | 'title' | 'description'> {
  icon: Icon;
  granted: boolean;
  onRequest(): void;
}

export function PermissionRow({ icon, granted, onRequest, ...row }: PermissionRowProps) {
  const { t } = useTranslation();
  return (
    <CardRow {...row} lead={<IconTile icon={icon} />}>
      {granted ? (
        <SuccessNote>{t('settingsView.privacy.allowed')}</SuccessNote>
      ) : (
        <SettingsButton onClick={onRequest}>{t('settingsView.privacy.allow')}</SettingsButton>
      )}
    </CardRow>
  );
}
