/*
 * Puts together the privacy page from sections on where data goes, the history, telemetry and
 * system permissions. The sections take no props: they read their own stores and hooks, so a
 * change in one of these renders the section that uses it. Changes go back the same way, through
 * setters of the settings store, the telemetry functions or the permission hooks. Parts that don't
 * apply to the machine or aren't available are left out.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TelemetryConsentPatch } from '../../../../shared/bridge/applicationRecords.ts';
import { syncViewState, useSyncStatus } from '../../../account/syncStatus.ts';
import { forMachine, isMac } from '../../../machine.ts';
import { canManageSystemAudioInApp } from '../../../permissions/systemAudioAccess.ts';
import { usePermissions } from '../../../permissions/usePermissions.ts';
import { useSystemAudioPermission } from '../../../permissions/useSystemAudioPermission.ts';
import { PRIVACY_URL } from '../../../publicPages.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { useJobLanes } from '../../../settings/jobs/useJobLanes.ts';
import {
  requestTelemetryInstallIdReset,
  updateTelemetryConsent,
  useTelemetryState,
} from '../../../telemetry/index.ts';
import { Card, CardRow } from '../../kit/cards/index.ts';
import { classNames } from '../../kit/classNames.ts';
import { type Icon, KeyboardIcon, LockIcon, MicrophoneIcon, WaveformIcon } from '../../kit/icons/index.ts';
import { Badge, ExternalTextLink, Footnote, TextLink } from '../../kit/texts/index.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';
import {
  PermissionRow,
  PICKER_MODE_ICONS,
  SettingsCardSection,
  SettingsPageHeader,
  SettingsPageSection,
  SettingsToggleRow,
} from '../shared/index.ts';
import { PermissionNotices } from '../widgets/permissionNotices.tsx';
import { buildDataFlowRows, type DataFlowKind } from './dataFlow.ts';
import { HistorySection } from './HistorySection.tsx';

/**
 * The Record type demands an entry for each DataFlowKind, so a new kind doesn't compile until its
 * icon is decided. Null is such a decision: the row has no icon. Four kinds borrow the icons of
 * the picker modes, so a mode looks the same here as where it is chosen.
 */
const DATA_FLOW_ICONS: Readonly<Record<DataFlowKind, Icon | null>> = {
  off: null,
  local: PICKER_MODE_ICONS.local,
  provider: PICKER_MODE_ICONS.providers,
  server: PICKER_MODE_ICONS['self-hosted'],
  cloud: PICKER_MODE_ICONS.orvane,
  encrypted: LockIcon,
};

/**
 * The rows are worked out at each render from the current job lanes, settings and sync status.
 * Nothing about them is stored, so they can't lag behind a changed setting. The toggle for
 * pictures is the one control in this card.
 */
function DataFlowSection() {
  const { t } = useTranslation();
  // Screen context counts only while the agent is in use. If the agent is off, a stored true for
  // voiceAgentScreenContext still gives false.
  const seesScreen = useSettingsStore((state) => state.useDictationAgent && state.voiceAgentScreenContext);
  const showsPictures = useSettingsStore((state) => state.showPeoplePictures);
  const setShowsPictures = useSettingsStore((state) => state.setShowPeoplePictures);
  // Any other state of the sync, such as one that isn't running, counts as not synced.
  const isSynced = syncViewState(useSyncStatus()) === 'active';
  // The label serves as the React key below, so no two rows may have the same one.
  const rows = buildDataFlowRows(useJobLanes(), { seesScreen, isSynced }, t);
  return (
    <SettingsCardSection
      id="data-flow"
      label={t('settingsView.privacy.flow.title')}
      meta={t('settingsView.privacy.flow.meta')}
    >
      {rows.map(({ label, kind, text, leaves }) => {
        // JSX treats a capitalised name as a component, hence the variable. It is null for 'off',
        // and the check below then draws no icon. The text is muted where leaves is false, so the
        // rows whose data leaves stand out.
        const KindIcon = DATA_FLOW_ICONS[kind];
        return (
          <CardRow key={label} title={label} className="min-h-11">
            <span
              className={classNames(
                'flex items-center gap-2 text-end text-xs',
                !leaves && 'text-muted-foreground',
              )}
            >
              {KindIcon && <KindIcon size={14} className="flex-none" />}
              {text}
            </span>
          </CardRow>
        );
      })}
      <SettingsToggleRow
        id="people-pictures"
        title={t('settingsView.privacy.pictures')}
        description={t('settingsView.privacy.picturesDescription')}
        checked={showsPictures}
        onChange={setShowsPictures}
      />
    </SettingsCardSection>
  );
}

/**
 * The toggles show the telemetry state and not a copy of it, so they follow what
 * updateTelemetryConsent brings about there.
 */
function TelemetrySection() {
  const { t } = useTranslation();
  const telemetry = useTelemetryState();
  // Becomes true once the reset has resolved. It lives in this component alone, so the link offers
  // the reset again after the page was left and reopened.
  const [wasReset, setReset] = useState(false);
  // Comes after the hooks, which have to run at each render. If just one of the two is available,
  // the section stays and shows the toggle for that one.
  if (!telemetry.crashReportsAvailable && !telemetry.usageStatisticsAvailable) return null;

  // The patch names just the switch that was moved: { crashReports: false } says nothing about
  // usage statistics. A change of either consent also takes back the note that the id was reset.
  function consent(patch: TelemetryConsentPatch): void {
    setReset(false);
    void updateTelemetryConsent(patch);
  }

  return (
    <SettingsPageSection
      id="telemetry"
      label={t('settingsPage.telemetry.title')}
      meta={<ExternalTextLink url={PRIVACY_URL}>{t('settingsView.privacy.policy')}</ExternalTextLink>}
    >
      <Card>
        {telemetry.crashReportsAvailable && (
          <SettingsToggleRow
            id="crash-reports"
            title={t('settingsPage.telemetry.crashReports')}
            description={t('settingsView.privacy.crashReportsDescription')}
            checked={telemetry.crashReports}
            onChange={(crashReports) => consent({ crashReports })}
          />
        )}
        {telemetry.usageStatisticsAvailable && (
          <SettingsToggleRow
            id="usage-statistics"
            title={t('settingsPage.telemetry.usageStatistics')}
            description={t('settingsView.privacy.usageDescription')}
            checked={telemetry.usageStatistics}
            onChange={(usageStatistics) => consent({ usageStatistics })}
          >
            <TextLink
              disabled={!telemetry.usageStatistics}
              onClick={() => requestTelemetryInstallIdReset().then(() => setReset(true))}
            >
              {wasReset ? t('settingsView.privacy.idReset') : t('settingsView.privacy.resetId')}
            </TextLink>
          </SettingsToggleRow>
        )}
      </Card>
      <Footnote>{t('settingsView.privacy.telemetryNote')}</Footnote>
    </SettingsPageSection>
  );
}

/**
 * The microphone row shows on every machine, the accessibility row on a Mac, and the one for
 * system audio where canManageSystemAudioInApp allows it.
 */
function PermissionsSection() {
  const { t } = useTranslation();
  const { alert, confirm } = useSettingsNavigation();
  // The rows and PermissionNotices share this one result, so that both speak of the same state.
  const permissions = usePermissions(alert);
  const systemAudio = useSystemAudioPermission();

  // Confirming runs the same request as the accessibility row does. The link for it shows on a Mac
  // whether or not access counts as granted, so it can also be used when the row sees nothing to
  // ask for.
  const troubleshoot = () =>
    confirm({
      title: t('settingsView.privacy.resetAccessibilityTitle'),
      description: t('settingsView.privacy.resetAccessibilityDescription'),
      confirmText: t('settingsView.privacy.resetAccessibility'),
      onConfirm: permissions.requestAccessibilityPermission,
    });

  return (
    <SettingsPageSection
      id="permissions"
      label={t('settingsPage.permissions.title')}
      meta={isMac() && <TextLink onClick={troubleshoot}>{t('settingsView.privacy.troubleshoot')}</TextLink>}
    >
      <Card>
        <PermissionRow
          id="permission-mic"
          icon={MicrophoneIcon}
          title={t('settingsView.dictation.mic.title')}
          description={t('settingsView.privacy.micDescription')}
          granted={permissions.micPermissionGranted}
          onRequest={permissions.requestMicPermission}
        />
        {isMac() && (
          <PermissionRow
            id="permission-accessibility"
            icon={KeyboardIcon}
            title={t('settingsView.privacy.accessibility')}
            description={t('settingsView.privacy.accessibilityDescription')}
            granted={permissions.accessibilityPermissionGranted}
            onRequest={permissions.requestAccessibilityPermission}
          />
        )}
        {canManageSystemAudioInApp(systemAudio) && (
          <PermissionRow
            id="permission-system-audio"
            icon={WaveformIcon}
            title={
              <>
                {t('settingsView.privacy.systemAudio')}
                <Badge>{t('settingsPage.permissions.optional')}</Badge>
              </>
            }
            description={t('settingsView.privacy.systemAudioDescription')}
            granted={systemAudio.granted}
            onRequest={systemAudio.request}
          />
        )}
      </Card>
      <PermissionNotices permissions={permissions} />
    </SettingsPageSection>
  );
}

/**
 * The order here is the order on the page. TelemetrySection may render nothing, and as its heading
 * is part of it, no empty heading stays behind.
 */
export function PrivacyPage() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsPageHeader
        title={t('settingsView.pages.privacy')}
        description={t(
          forMachine('settingsView.privacy.descriptionMac', 'settingsView.privacy.descriptionComputer'),
        )}
      />
      <DataFlowSection />
      <HistorySection />
      <TelemetrySection />
      <PermissionsSection />
    </>
  );
}
