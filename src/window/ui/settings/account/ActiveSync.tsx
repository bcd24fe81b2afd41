/*
 * Shows sync while it is running: its status, devices that ask for approval, shared folders, and
 * the ways to turn it off or delete it. The status comes from useSyncStatus, whereas the asking
 * devices are fetched from the service and read again on a timer. Actions arrive as props from the
 * section above, so every button here shares one busy flag and one action error. Approving or
 * ignoring a device reads the list again afterwards, which keeps the rows from waiting for the
 * next poll.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SyncPendingDevice } from '../../../../shared/bridge/accountRecords.ts';
import { requestSyncNow, useSyncStatus } from '../../../account/syncStatus.ts';
import { bridge } from '../../../bridge/index.ts';
import { forMachine } from '../../../machine.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { SettingsButton, SettingsCodeInput } from '../shared/index.ts';
import { SharedFoldersBlock } from './SharedFoldersBlock.tsx';
import { ActionForm, BlockHeading, SYNC_TILE, SyncBlock, SyncErrorLine } from './syncParts.tsx';
import type { SyncActions } from './useSyncActions.ts';

/** How often the list of asking devices is read, and with it the time of the last pass renewed. */
const POLL_MS = 15_000;
/**
 * Lengths in milliseconds, largest first. The order matters, because the search below takes the
 * first unit that fits.
 */
const UNITS = [
  ['day', 86_400_000],
  ['hour', 3_600_000],
  ['minute', 60_000],
] as const;

/**
 * Puts a past moment into words, in the largest unit that fits at least once. With 5,400,000 ms
 * elapsed, a day is too long but an hour fits; 1.5 is rounded down, and the formatter gets -1
 * hour, the minus meaning the past.
 */
export function relativeSyncTime(timestamp: number, now: number, locale: string): string {
  const formatter = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
  const elapsed = now - timestamp;
  const [unit, length] = UNITS.find(([, size]) => size <= elapsed) ?? [];
  // No unit fits below one minute, nor for a timestamp ahead of now. Both become 0 seconds, which
  // numeric 'auto' words as "now" in English.
  return unit ? formatter.format(-Math.floor(elapsed / length), unit) : formatter.format(0, 'second');
}

/** Without a code the device may approve others, or has none to show yet. */
function StatusRow({ isBusy, unapprovedCode }: { isBusy: boolean; unapprovedCode: string | null }) {
  const { t, i18n } = useTranslation();
  const { state, lastSyncedAt, pending } = useSyncStatus();
  const isSyncing = state === 'syncing';
  // Nothing waiting is not enough: a device that has never synced, or whose last state is an
  // error, must not be called up to date.
  const isUpToDate = pending === 0 && lastSyncedAt !== null && state !== 'error';
  const lastPass = lastSyncedAt
    ? t('settingsPage.sync.status.lastSynced', {
        when: relativeSyncTime(lastSyncedAt, Date.now(), i18n.language),
      })
    : t('settingsPage.sync.status.never');
  const description = (
    <>
      {t('settingsView.sync.whatSyncs')}
      {t('common.sentenceGap')}
      {pending > 0 && t('settingsPage.sync.status.pending', { count: pending })}
      {isUpToDate && t('settingsPage.sync.status.upToDate')}
      {unapprovedCode && <p>{t('settingsPage.sync.status.notApproved', { code: unapprovedCode })}</p>}
    </>
  );
  // The button is also off during a pass the service began by itself, not only while an action of
  // this page runs.
  return (
    <CardRow
      id="sync-status"
      lead={SYNC_TILE}
      title={isSyncing ? t('settingsPage.sync.status.syncing') : lastPass}
      description={description}
    >
      <SettingsButton disabled={isBusy || isSyncing} onClick={requestSyncNow}>
        {t('settingsPage.sync.status.syncNow')}
      </SettingsButton>
    </CardRow>
  );
}

function PendingDevice({
  device,
  actions,
  reload,
}: {
  device: SyncPendingDevice;
  actions: SyncActions;
  reload(): void;
}) {
  // A device that needs an update gets neither a code field nor an approve button, so ignoring it
  // is the one choice left.
  const { isBusy, run } = actions;
  const { t } = useTranslation();
  // Each row keeps its own code. Rows are keyed by device id, so a half-typed code stays with its
  // device when the list is read again.
  const [code, setCode] = useState('');
  return (
    <ActionForm onSubmit={() => run(() => bridge.syncApproveDevice(device.id, code)).then(reload)}>
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{device.name ?? t('settingsPage.sync.pending.unnamed')}</p>
        {device.needsUpdate && <p className="kit-note">{t('settingsPage.sync.pending.needsUpdate')}</p>}
      </div>
      {!device.needsUpdate && (
        <SettingsCodeInput
          className="w-44 font-mono"
          maxLength={24}
          placeholder="XXXX-XXXX-XXXX-X"
          aria-label={t('settingsPage.sync.pending.code')}
          value={code}
          onChange={(event) => setCode(event.target.value)}
        />
      )}
      <SettingsButton
        variant="ghost"
        disabled={isBusy}
        onClick={() => run(() => bridge.syncIgnoreDevice(device.id)).then(reload)}
      >
        {t('settingsPage.sync.pending.ignore')}
      </SettingsButton>
      {!device.needsUpdate && (
        <SettingsButton type="submit" variant="primary" disabled={isBusy || code.trim() === ''}>
          {t('settingsPage.sync.pending.approve')}
        </SettingsButton>
      )}
    </ActionForm>
  );
}

export function ActiveSync(actions: SyncActions) {
  const { t } = useTranslation();
  // Its error and that of the last action are shown on separate lines, as the two can differ and
  // one must not hide the other.
  const status = useSyncStatus();
  const { answer, reload } = useServiceAnswer(bridge.syncListPendingDevices);
  // Until the first answer the list is empty and the other two are undefined. That is why
  // selfApproved is compared with false below: an unknown approval must not show this device's
  // code as unapproved.
  const { devices = [], selfApproved, selfPairingCode } = answer ?? {};
  // The timer is started anew whenever reload changes identity, and cleared on unmount so that
  // nothing polls after the page is left.
  useEffect(() => {
    const poll = setInterval(reload, POLL_MS);
    return () => clearInterval(poll);
  }, [reload]);

  return (
    <>
      <StatusRow
        isBusy={actions.isBusy}
        unapprovedCode={(selfApproved === false && selfPairingCode) || null}
      />
      <SyncBlock>
        <SyncErrorLine error={status.error} />
        <SyncErrorLine error={actions.error} />
      </SyncBlock>
      {status.shared && <SharedFoldersBlock shared={status.shared} actions={actions} />}
      {devices.length > 0 && (
        <SyncBlock>
          <BlockHeading
            title={t('settingsPage.sync.pending.title')}
            description={t('settingsPage.sync.pending.description')}
          />
          {devices.map((device) => (
            <PendingDevice key={device.id} device={device} actions={actions} reload={reload} />
          ))}
        </SyncBlock>
      )}
      <CardRow
        id="sync-turn-off"
        title={t(forMachine('settingsPage.sync.turnOff.titleMac', 'settingsPage.sync.turnOff.titleComputer'))}
        description={t('settingsPage.sync.turnOff.description')}
      >
        <SettingsButton disabled={actions.isBusy} onClick={actions.askToTurnOff}>
          {t('settingsPage.sync.turnOff.action')}
        </SettingsButton>
      </CardRow>
      <CardRow
        id="sync-delete"
        title={t('settingsPage.sync.delete.title')}
        description={t('settingsPage.sync.delete.description')}
      >
        <SettingsButton variant="danger" disabled={actions.isBusy} onClick={actions.askToDelete}>
          {t('settingsPage.sync.delete.action')}
        </SettingsButton>
      </CardRow>
    </>
  );
}
