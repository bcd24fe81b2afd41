/*
 * Runs the actions of the sync section and keeps what the section draws from them: whether one is
 * going on, and how the last one failed. Turning off, looking for folders and deleting go through
 * run, which clears the old failure, awaits the bridge and then hands the fresh status to
 * adoptSyncStatus. Where a yes is needed first, the confirm dialog holds the action back until it
 * is given.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SyncResult } from '../../../../shared/bridge/accountRecords.ts';
import { useAccountState } from '../../../account/accountStore.ts';
import { adoptSyncStatus } from '../../../account/syncStatus.ts';
import { bridge } from '../../../bridge/index.ts';
import { forMachine } from '../../../machine.ts';
import { useSettingsNavigation } from '../settingsNavigation.ts';

export interface SyncFailure {
  code: string;
  message?: string | undefined;
}

export type SyncActions = ReturnType<typeof useSyncActions>;

/** One action of the sync section at a time. Its failure stays until the next one starts. */
export function useSyncActions() {
  const { t, i18n } = useTranslation();
  const { user } = useAccountState();
  const { confirm } = useSettingsNavigation();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<SyncFailure | null>(null);

  /** Null when the service did not answer. */
  async function run<Result extends SyncResult>(act: () => Promise<Result>): Promise<Result | null> {
    setBusy(true);
    setError(null);
    try {
      const result = await act();
      // This code is not shown as a failure but opens a question. The action is handed on with it,
      // so that a yes can repeat the very same one.
      if (result.error === 'notes_of_another_account') askToAdopt(result.notes ?? 0, act);
      else if (!result.success && result.error) setError({ code: result.error, message: result.message });
      // The status is fetched after a refusal as well as after a success, and before isBusy falls.
      adoptSyncStatus(await bridge.syncGetStatus());
      return result;
    } catch {
      return null;
    } finally {
      setBusy(false);
    }
  }

  /** Whoever says no has changed nothing: sync stays off. */
  function askToAdopt(notes: number, act: () => Promise<SyncResult>): void {
    const account = user?.email ?? user?.name ?? '';
    confirm({
      title: t('settingsPage.sync.otherAccount.title', { account }),
      description: t('settingsPage.sync.otherAccount.description', {
        account,
        notes: notes.toLocaleString(i18n.language),
      }),
      confirmText: t('settingsPage.sync.setup.title'),
      // The action is repeated only after the adoption has resolved, and it goes through run
      // again, so busy and error start afresh.
      onConfirm: () => bridge.syncAdoptNotes().then(() => run(act)),
    });
  }

  const askToTurnOff = () =>
    confirm({
      title: t(
        forMachine('settingsPage.sync.turnOff.confirmMac', 'settingsPage.sync.turnOff.confirmComputer'),
      ),
      description: t('settingsPage.sync.turnOff.confirmDescription'),
      confirmText: t('settingsPage.sync.turnOff.action'),
      onConfirm: () => run(bridge.syncDisable),
    });

  async function askToDelete(): Promise<void> {
    // A null from run and a result without folders both become an empty list. Then heldAlone is
    // false, and filter(Boolean) leaves its sentence out of the question.
    const { folders = [] } = (await run(bridge.syncListFoldersHeldAlone)) ?? {};
    const heldAlone =
      folders.length > 0 &&
      t('settingsPage.sync.delete.heldAlone', { folders: folders.join(t('common.listSeparator')) });
    confirm({
      title: t('settingsPage.sync.delete.confirmTitle'),
      description: [t('settingsPage.sync.delete.confirmDescription'), heldAlone]
        .filter(Boolean)
        .join(t('common.sentenceGap')),
      confirmText: t('settingsPage.sync.delete.title'),
      variant: 'destructive',
      onConfirm: () => run(bridge.syncDeleteSyncedData),
    });
  }

  return { isBusy, error, run, askToTurnOff, askToDelete };
}
