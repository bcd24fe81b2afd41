import { OFF_STATUS } from '../../shared/account/offStatus.ts';
import { syncMembers } from '../../shared/bridge/account.ts';
import type { SyncResult } from '../../shared/bridge/accountRecords.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Dialogs, ShellWindow } from '../../shell/index.ts';
import type { AccountManager } from '../account/accountManager.ts';
import { replaceChosenFile } from '../core/files/replaceFile.ts';
import type { Hub } from '../core/hub/hub.ts';
import { positiveIdOrNull } from '../storage/values.ts';
import { HeldNotes } from './heldNotes.ts';
import { followRemoteChanges, type RemoteChangeNeeds } from './remoteChanges.ts';
import type { SyncActions } from './syncActions.ts';
import type { SyncEngine, SyncEngineNeeds } from './syncEngine.ts';

const MAX_INPUT = 200;
const RECOVERY_KEY_FILE = 'orvane-recovery-key.txt';
const NOT_FOUND = { success: false, error: 'not_found' };

const text = (value: unknown): string =>
  typeof value === 'string' && value.length <= MAX_INPUT ? value : '';

interface SyncNeeds
  extends Omit<SyncEngineNeeds, 'account' | 'isHeld' | 'onRemoteChanges' | 'onStatus'>,
    Omit<RemoteChangeNeeds, 'push'> {
  account: AccountManager;
  hub: Hub;
  dialogs: Pick<Dialogs, 'save'>;
}

export type Sync = ReturnType<typeof createSync>;

/** Sync between a person's devices and with a team. Without a cloud's address none of it is loaded. */
export function createSync(needs: SyncNeeds) {
  const { account, hub, logger } = needs;
  const held = new HeldNotes();
  let engine: SyncEngine | null = null;
  let starting: Promise<SyncActions | null> | undefined;
  let isStopped = false;

  async function load(): Promise<SyncActions | null> {
    if (!account.isConfigured()) return null;
    const [{ SyncEngine }, { syncActions }] = await Promise.all([
      import('./syncEngine.ts'),
      import('./syncActions.ts'),
      account.init(),
    ]);
    if (isStopped) return null;
    engine = new SyncEngine({
      ...needs,
      isHeld: (noteId) => held.has(noteId),
      onRemoteChanges: (changes) => followRemoteChanges(changes, { ...needs, push: hub.push }),
      onStatus: (status) => hub.push.broadcastToWindows('onSyncStatusChanged', status),
    });
    await engine.start();
    account.onChange(() => engine?.refresh());
    return syncActions(engine, account, logger);
  }

  const start = () => (starting ??= load());

  async function act<Result>(
    action: (actions: SyncActions) => Result,
  ): Promise<Awaited<Result> | SyncResult> {
    const actions = await start();
    return actions && !isStopped ? await action(actions) : { success: false, error: 'unavailable' };
  }

  /** Windows may download nothing. */
  async function saveRecoveryKey(window: ShellWindow): Promise<SyncResult> {
    const key = engine?.ring.keys?.pendingRecoveryKey;
    if (!key) return { success: false, error: 'nothing_pending' };
    const path = await needs.dialogs.save({ startAt: RECOVERY_KEY_FILE }, window);
    if (path === null) return { success: false };
    try {
      await replaceChosenFile(path, `${needs.translate('settingsPage.sync.fileHeader')}\n\n${key}\n`, {
        mode: 0o600,
      });
      return { success: true };
    } catch (error) {
      return { success: false, error: 'save_failed', message: messageOf(error) };
    }
  }

  function holdNote(window: ShellWindow, noteId: number, isHeld: boolean): void {
    if (isHeld) held.hold(window, noteId);
    else {
      held.release(window, noteId);
      void engine?.runPass('released');
    }
  }

  hub.handle(syncMembers, {
    syncGetStatus: () => engine?.getStatus() ?? OFF_STATUS,
    syncNow: () => start().then(() => engine?.runPass('manual') ?? OFF_STATUS),
    syncEnable: () => act((sync) => sync.enable()),
    syncSaveRecoveryKey: saveRecoveryKey,
    syncConfirmRecoverySaved: (_window, lastGroup) =>
      act((sync) => sync.confirmRecoverySaved(text(lastGroup))),
    syncUnlockWithRecovery: (_window, key) => act((sync) => sync.unlockWithRecovery(text(key))),
    syncAdoptNotes: () => act((sync) => sync.adoptNotes()),
    syncRequestApproval: () => act((sync) => sync.requestApproval()),
    syncCancelApproval: () => act((sync) => sync.cancelApproval()),
    syncListPendingDevices: () => act((sync) => sync.listPendingDevices()),
    syncApproveDevice: (_window, id, code) =>
      text(id) ? act((sync) => sync.approveDevice(id, text(code))) : NOT_FOUND,
    syncIgnoreDevice: (_window, id) => (text(id) ? act((sync) => sync.ignoreDevice(id)) : NOT_FOUND),
    syncShareFolder: (_window, id) =>
      positiveIdOrNull(id) ? act((sync) => sync.shareFolder(id)) : NOT_FOUND,
    syncOpenSharedFolder: (_window, spaceId) =>
      text(spaceId) ? act((sync) => sync.openSharedFolder(spaceId)) : NOT_FOUND,
    syncNewReadersTold: () => act((sync) => sync.newReadersTold()),
    syncOverruledTold: () => engine?.overruledTold(),
    syncHoldNote: holdNote,
    syncTrustMemberKey: (_window, userId, safetyNumber) =>
      text(userId) ? act((sync) => sync.trustMemberKey(userId, text(safetyNumber))) : NOT_FOUND,
    syncListTeamKeys: () => act((sync) => sync.listTeamKeys()),
    syncDisable: () => act((sync) => sync.disable()),
    syncListFoldersHeldAlone: () => act((sync) => sync.foldersHeldAlone()),
    syncDeleteSyncedData: () => act((sync) => sync.deleteSyncedData()),
  });

  return {
    start: async (): Promise<void> => void (await start()),
    onFocus: () => engine?.onFocus(),
    canDeleteFolder: (folderId: number): boolean => engine?.canDeleteFolder(folderId) ?? true,
    async stop(): Promise<void> {
      isStopped = true;
      await engine?.stop();
    },
  };
}
