/*
 * Shows Apple Calendar as a single connection, with no list of accounts to manage. Connecting
 * waits for mayConnect and then goes through the hook, whose `problem` decides which dialog
 * follows: a denied permission offers the system's privacy settings, and a failure only an
 * acknowledgement. As `problem` holds one value at a time, those two are never open together.
 * Disconnecting has a confirmation of its own.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { bridge } from '../../../bridge/index.ts';
import { useAppleCalendar } from '../../../calendar/useAppleCalendar.ts';
import { Button } from '../../kit/controls/index.ts';
import { AlertDialog, ConfirmDialog } from '../../kit/dialogs/index.ts';
import { CalendarSourcesIcon, DisconnectIcon } from '../../kit/icons/index.ts';
import { ConnectButton, IntegrationRow } from './IntegrationRow.tsx';
import { AppleCalendarMark } from './marks.tsx';

export function AppleCalendarRow({ mayConnect }: { mayConnect(): Promise<boolean> }) {
  const { t } = useTranslation();
  const calendar = useAppleCalendar();
  // Separate from the hook's problem, since this question starts with a button press here and not
  // with a result.
  const [isAsking, setAsking] = useState(false);
  // The names are read only while connected. "Home" and "Work" become "Home · Work"; with no names
  // the join is empty, which counts as false below and leaves out the icon as well.
  const sources = calendar.isConnected ? calendar.sourceNames.join(' · ') : '';
  return (
    <>
      <IntegrationRow
        icon={<AppleCalendarMark />}
        title={t('integrations.appleCalendar.title')}
        description={t('integrations.appleCalendar.description')}
        meta={
          sources && (
            <>
              <CalendarSourcesIcon size={12} className="me-1.5 inline" />
              {sources}
            </>
          )
        }
        connected={calendar.isConnected}
        action={
          <ConnectButton
            label={t('integrations.appleCalendar.connect')}
            isConnecting={calendar.isConnecting}
            onConnect={async () => (await mayConnect()) && calendar.connect()}
          />
        }
        manage={
          <Button size="sm" variant="outline" onClick={() => setAsking(true)}>
            <DisconnectIcon size={13} />
            {t('integrations.disconnect')}
          </Button>
        }
      />
      <ConfirmDialog
        variant="destructive"
        open={isAsking}
        onOpenChange={setAsking}
        title={t('integrations.appleCalendar.disconnectConfirm')}
        description={t('integrations.appleCalendar.disconnectDescription')}
        confirmText={t('integrations.disconnect')}
        onConfirm={calendar.disconnect}
      />
      <ConfirmDialog
        open={calendar.problem === 'denied'}
        onOpenChange={calendar.forgetProblem}
        title={t('integrations.appleCalendar.permissionDenied')}
        description={t('integrations.appleCalendar.permissionDeniedDescription')}
        confirmText={t('integrations.openSettings')}
        onConfirm={() => bridge.openCalendarPrivacySettings()}
      />
      <AlertDialog
        open={calendar.problem === 'failed'}
        onOpenChange={calendar.forgetProblem}
        onOk={calendar.forgetProblem}
        title={t('integrations.connectFailed')}
        description={t('integrations.appleCalendar.connectFailedDescription')}
      />
    </>
  );
}
