import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { UpdateState } from '../../../../shared/bridge/applicationRecords.ts';
import { bridge } from '../../../bridge/index.ts';
import { TERMS_URL } from '../../../publicPages.ts';
import {
  checkForUpdates,
  downloadUpdate,
  restartToInstallUpdate,
  setUpdateAutoInstall,
  useUpdateState,
} from '../../../updates/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { ProductMark } from '../../kit/brand/ProductMark.tsx';
import { CardRow } from '../../kit/cards/index.ts';
import { ExternalTextLink, TextLink } from '../../kit/texts/index.ts';
import { SettingsButton, SettingsCardSection, SettingsToggleRow } from '../shared/index.ts';
import { AcknowledgementsDialog } from './AcknowledgementsDialog.tsx';

const UNSUPPORTED_TEXTS = {
  'package-manager': 'settingsPage.general.updates.status.packageManager',
  'no-feed': 'settingsPage.general.updates.status.noFeed',
  development: 'settingsPage.general.updates.status.development',
};

function updateStatusKey({
  supported,
  unsupportedReason,
  status,
  restartPending,
  errorDuring,
}: UpdateState): string {
  if (!supported) return UNSUPPORTED_TEXTS[unsupportedReason ?? 'development'];
  switch (status) {
    case 'checking':
      return 'settingsPage.general.updates.status.checking';
    case 'up-to-date':
      return 'settingsView.advanced.upToDate';
    case 'available':
      return 'settingsPage.general.updates.status.available';
    case 'downloading':
      return 'settingsPage.general.updates.status.downloading';
    case 'ready':
      return restartPending
        ? 'settingsPage.general.updates.status.restartPending'
        : 'settingsPage.general.updates.status.ready';
    case 'error':
      return errorDuring === 'download'
        ? 'settingsPage.general.updates.status.errorDownload'
        : 'settingsPage.general.updates.status.errorCheck';
    default:
      return 'settingsPage.general.updates.status.idle';
  }
}

function UpdateAction({ status, errorDuring, restartPending }: UpdateState) {
  const { t } = useTranslation();
  if (status === 'ready') {
    return (
      <SettingsButton variant="primary" disabled={restartPending} onClick={restartToInstallUpdate}>
        {t('settingsPage.general.updates.restartNow')}
      </SettingsButton>
    );
  }
  if (status === 'available' || (status === 'error' && errorDuring === 'download')) {
    return (
      <SettingsButton variant="primary" onClick={downloadUpdate}>
        {t('settingsPage.general.updates.download')}
      </SettingsButton>
    );
  }
  return (
    <SettingsButton disabled={status === 'checking' || status === 'downloading'} onClick={checkForUpdates}>
      {t('settingsView.advanced.checkNow')}
    </SettingsButton>
  );
}

export function UpdatesSection() {
  const { t } = useTranslation();
  const update = useUpdateState();
  const { answer: application } = useServiceAnswer(bridge.getAppVersion);
  const [showsNotices, setShowsNotices] = useState(false);

  return (
    <SettingsCardSection id="updates">
      <div className="kit-card-hero">
        <ProductMark large />
        <div className="min-w-0 flex-1">
          <bdi dir="ltr" className="font-display text-lg/6">
            {t('settingsView.sidebar.version', {
              version: application?.version ?? update.currentVersion ?? '—',
            })}
          </bdi>
          <p aria-live="polite" className="kit-note">
            {t(updateStatusKey(update), { version: update.version ?? '', percent: update.percent ?? 0 })}
          </p>
        </div>
        {update.supported && <UpdateAction {...update} />}
      </div>
      {update.supported && (
        <SettingsToggleRow
          id="auto-install"
          title={t('settingsPage.general.updates.autoInstall')}
          description={t('settingsView.advanced.autoInstallDescription')}
          checked={update.autoInstall}
          onChange={setUpdateAutoInstall}
        />
      )}
      <CardRow
        id="about"
        title={t('settingsView.advanced.about')}
        description={t('settingsView.advanced.copyright')}
      >
        <ExternalTextLink url={TERMS_URL}>{t('settingsPage.general.about.termsLink')}</ExternalTextLink>
        <TextLink onClick={() => setShowsNotices(true)}>
          {t('settingsPage.general.about.acknowledgements.button')}
        </TextLink>
      </CardRow>
      <AcknowledgementsDialog open={showsNotices} onOpenChange={setShowsNotices} />
    </SettingsCardSection>
  );
}
