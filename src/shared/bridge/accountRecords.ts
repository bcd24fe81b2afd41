import type { ConsentMode } from './notes.ts';

// No record here carries the device's token or a key: they stay in the service. Times are epoch milliseconds.

type TeamRole = 'admin' | 'member';

export interface TeamPolicy {
  /** Whether a meeting reminds of the others' consent, or waits until the user confirms it. */
  consent: ConsentMode;
  consentText: string | null;
  /** How long shared notes are kept; null keeps them. */
  retentionDays: number | null;
}

export interface AccountState {
  /** This build knows a cloud. */
  available: boolean;
  apiBaseUrl?: string | null;
  /** Of the page on which the user signs in. */
  authBaseUrl?: string | null;
  signedIn: boolean;
  user: { id: string; email: string | null; name: string | null } | null;
  org: TeamSummary | null;
  /** The last policy that asked for consent. It holds while `org` cannot be read. */
  lastConsentOrg?: {
    id: string | null;
    name: string | null;
    policy: { consent: 'remind' | 'required'; consentText: string | null };
  } | null;
  lastRefreshAt: number | null;
  lastRefreshError: string | null;
}

interface AccountResult {
  success: boolean;
  code?: string;
  message?: string;
}
export interface AccountActionResult extends AccountResult {
  state?: AccountState;
}

export interface TeamSummary {
  id: string | null;
  name: string;
  role: TeamRole;
  policy: TeamPolicy;
}
export interface TeamResult extends AccountResult {
  team?: TeamSummary | null;
}

export interface SyncSharedStatus {
  available: boolean;
  teamName: string | null;
  role: TeamRole | null;
  count: number;
  /** Shared folders that a teammate's device must open for this one first. */
  waitingForKey: number;
  error: { code: string; message?: string } | null;
  folders: Array<{ folderId: number; spaceId: string; canDelete: boolean }>;
  /** Folders that were shared with this person, and open after a yes. */
  invitations?: Array<{ spaceId: string; name: string }>;
  /** Who has been given a folder's key by this device since a window last said so. */
  newReaders?: Array<{ name: string | null; folder: string }>;
  /** Teammates whose key is not the one this device knew. */
  keyChanges?: Array<{ userId: string; name: string | null; safetyNumber: string }>;
}

export type SyncTrouble = 'signed_out' | 'storage_full' | 'deleted' | 'failing';

export interface OverruledNote {
  noteId: number;
  title: string;
  keptId: number;
  /** Not where the text was private, and others read the note by now. */
  mayReturn: boolean;
}

export interface SyncStatus {
  state: 'off' | 'needs_setup' | 'locked' | 'syncing' | 'idle' | 'error';
  reason: 'signed_out' | null;
  step: 'choose' | 'confirm_recovery' | 'waiting_for_approval' | null;
  lastSyncedAt: number | null;
  /** Local changes that still have to go up. */
  pending: number;
  error: { code: string; message: string } | null;
  /** The account has keys already, so this device must join; null until it is known. */
  accountHasKeys: boolean | null;
  /** What this device shows while it waits for approval. The cloud never sees it. */
  pairingCode: string | null;
  keysOnDevice: boolean;
  /** Why this device syncs no more, where waiting does not help. */
  trouble?: SyncTrouble | null;
  /** Notes whose text gave way to another device's, and where it is kept, since a window last said so. */
  overruled?: OverruledNote[];
  shared?: SyncSharedStatus | null;
}

export interface SyncResult {
  success: boolean;
  error?: string;
  message?: string;
  /** With `notes_of_another_account`: how many would go into this one. */
  notes?: number;
}

export interface SyncTeamKey {
  userId: string;
  name: string | null;
  /** The same on both people's devices. */
  safetyNumber: string;
  changed: boolean;
}

export interface SyncPendingDevice {
  id: string;
  name: string | null;
  requestedAt: number | string | null;
  /** It runs a build too old to be approved. */
  needsUpdate: boolean;
}
