import type {
  AccountActionResult,
  AccountState,
  SyncPendingDevice,
  SyncResult,
  SyncStatus,
  SyncTeamKey,
  TeamResult,
} from './accountRecords.ts';
import { push, request } from './member.ts';

export const accountMembers = {
  accountGetState: request<() => AccountState>(),
  /** Ends when the browser comes back. */
  accountSignIn: request<() => AccountActionResult>(),
  accountCancelSignIn: request<() => AccountActionResult>(),
  accountReopenSignIn: request<() => AccountActionResult>(),
  accountSignOut: request<() => AccountActionResult>(),
  accountRefresh: request<() => AccountState>(),
  accountOpenWeb: request<(page: '/account' | '/team') => AccountActionResult>(),
  onAccountChanged: push<AccountState>(),
};

/** Encrypted from device to device. */
export const syncMembers = {
  syncGetStatus: request<() => SyncStatus>(),
  /** Answers the recovery key that the user must write down. */
  syncEnable: request<() => SyncResult & { recoveryKey?: string }>(),
  /** Asks where, and writes the recovery key that waits for its confirmation. Fails without a code when cancelled. */
  syncSaveRecoveryKey: request<() => SyncResult>(),
  syncConfirmRecoverySaved: request<(lastGroup: string) => SyncResult>(),
  syncUnlockWithRecovery: request<(recoveryKey: string) => SyncResult>(),
  /** The notes on this computer, which were kept under another account, may go into the one that is signed in. */
  syncAdoptNotes: request<() => SyncResult>(),
  syncRequestApproval: request<() => SyncResult & { pairingCode?: string }>(),
  syncCancelApproval: request<() => SyncResult>(),
  syncListPendingDevices:
    request<
      () => SyncResult & {
        devices?: SyncPendingDevice[];
        selfApproved?: boolean;
        selfPairingCode?: string | null;
      }
    >(),
  syncApproveDevice: request<(id: string, pairingCode: string) => SyncResult>(),
  syncIgnoreDevice: request<(id: string) => SyncResult>(),
  syncShareFolder: request<(folderId: number) => SyncResult & { spaceId?: string }>(),
  /** Lets a folder in that somebody on the team has shared. */
  syncOpenSharedFolder: request<(spaceId: string) => SyncResult>(),
  /** The user has been told of the new readers. */
  syncNewReadersTold: request<() => SyncResult>(),
  /** The user has been told which texts a conflict has put into Recently deleted. */
  syncOverruledTold: request<() => void>(),
  /**
   * Nothing of the note goes to other devices or a team until this is called again with false, or the page is gone. For as
   * long as a notice offers to take its move back.
   */
  syncHoldNote: request<(noteId: number, isHeld: boolean) => void>(),
  syncTrustMemberKey: request<(userId: string, safetyNumber: string) => SyncResult>(),
  syncListTeamKeys: request<() => SyncResult & { members?: SyncTeamKey[] }>(),
  syncDisable: request<() => SyncResult>(),
  /** Names the shared folders that nobody else can open. Deleting the synced data makes them personal ones. */
  syncListFoldersHeldAlone: request<() => SyncResult & { folders?: string[] }>(),
  /** Wipes what the cloud holds; the notes on every device stay. */
  syncDeleteSyncedData: request<() => SyncResult>(),
  syncNow: request<() => SyncStatus>(),
  onSyncStatusChanged: push<SyncStatus>(),
};

export const teamMembers = {
  teamGet: request<() => TeamResult>(),
  teamCreate: request<(name: string) => TeamResult>(),
  teamLeave: request<() => TeamResult>(),
};
