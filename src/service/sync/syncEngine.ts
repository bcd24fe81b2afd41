/*
 * Keeps a device level with its person's account by running one pass at a time while somebody is
 * signed in and the account key is at hand. The centre is refresh: it compares account and key
 * ring with the current session, ends or opens a session to match, tells the status and sets the
 * schedule. Timers, focus and callers lead to runPass, which queues #pass behind other work on
 * keys; that checks the key, exchanges records through the session's PassWork and notes the
 * outcome. Failures go to #passFailed, which chooses between signed out, paused keys and a later
 * try. Nothing is refreshed before start or after stop.
 */
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { OFF_STATUS } from '../../shared/account/offStatus.ts';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import { attempt } from '../../shared/attempt.ts';
import type { OverruledNote, SyncStatus, TeamSummary } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { parseJson, recordsOf, textOf } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Translate } from '../../shared/translate.ts';
import { type ApiRequest, statusOf } from '../account/cloudRequest.ts';
import type { SecretStore } from '../core/secrets/secretCrypto.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import { fetchAccountKeys } from './keys/accountKeys.ts';
import { KeyRing } from './keys/keyRing.ts';
import { KeySetup, type SignedIn } from './keys/keySetup.ts';
import { SyncKeyStore } from './keys/syncKeyStore.ts';
import { PassWork } from './passWork.ts';
import { type NoteLocks, openSyncStore, type SyncStore } from './store/openSyncStore.ts';
import type { SyncEffects } from './store/syncEffects.ts';
import { type FolderRow, spaceOf } from './store/syncedRows.ts';
import { errorInfo } from './syncError.ts';
import { retryAfterMs, retryingWhenBusy, type Sleep } from './syncRequest.ts';
import {
  backOffMs,
  LOCAL_WRITE_DELAY_MS,
  MAX_BACKOFF_MS,
  PASS_INTERVAL_MS,
  SyncSchedule,
} from './syncSchedule.ts';
import { syncTroubleOf } from './syncTrouble.ts';
import { SharedSpaces } from './team/sharedSpaces.ts';

const FOCUS_THROTTLE_MS = 30_000;
const MOST_OVERRULED_TOLD = 10;
/**
 * Shown beside the state idle: the pass went through, but some records could not be read.
 */
const UNREADABLE = { code: 'unreadable_records', message: 'Some synced data is damaged.' };

export interface SyncAccount {
  getAccount(): SignedIn | null;
  getOrg(): TeamSummary | null;
  apiRequest: ApiRequest;
  refresh(reason: string): Promise<unknown>;
}

export interface SyncEngineNeeds extends NoteLocks {
  account: SyncAccount;
  database: DatabaseManager;
  userData: string;
  secrets: SecretStore;
  translate: Translate;
  onRemoteChanges(effects: SyncEffects): void;
  onStatus(status: SyncStatus): void;
  logger: Logger;
  /** False: it acts only when it is called. */
  runsByItself?: boolean;
  sleep?: Sleep;
}

/** One person with one account key. It ends with a sign-out, with the key and with the engine. */
interface Session extends SignedIn {
  /**
   * Compared with the key in the ring at each refresh; a difference ends the session.
   */
  accountKey: Buffer;
  sync: PassWork;
  request: ApiRequest;
  /**
   * Aborting it cancels requests on their way and makes the next step of the pass throw.
   */
  ending: AbortController;
}

/** Keeps folders, notes, dictionary and snippets the same on all of a person's devices, sealed end to end. */
export class SyncEngine {
  readonly ring: KeyRing;
  readonly setup: KeySetup;
  readonly request: ApiRequest;
  /** Passes and all that changes keys or spaces take turns, so none acts on what another has just made untrue. */
  readonly turns = new SerialQueue();
  readonly #needs: SyncEngineNeeds;
  readonly #store: SyncStore;
  readonly #schedule: SyncSchedule;
  readonly #ask: ApiRequest;
  /**
   * Covers the requests made outside a session, such as those of the key setup.
   */
  #interruption = new AbortController();
  #status: SyncStatus = OFF_STATUS;
  /**
   * The status last given to onStatus. #status may run ahead of it where it is set directly, until
   * setStatus compares the two.
   */
  #told: SyncStatus = OFF_STATUS;
  #session: Session | null = null;
  /**
   * Outlives a sign-out, so the same person coming back is not treated as a new one.
   */
  #lastUserId: string | null = null;
  #isStarted = false;
  #running: Promise<void> | null = null;
  #rerun = false;
  /**
   * Failed tries in a row, whether passes or looks for lost keys. A 401 does not count, and a
   * finished pass sets it to zero.
   */
  #failures = 0;
  #lastFocusAt = Number.NEGATIVE_INFINITY;

  constructor(needs: SyncEngineNeeds) {
    this.#needs = needs;
    this.#store = openSyncStore(needs.database, needs);
    this.ring = new KeyRing(new SyncKeyStore(needs), this.#store);
    // Called through the account object, so that apiRequest keeps its own this.
    this.#ask = retryingWhenBusy(
      (...asked) => needs.account.apiRequest(...asked),
      needs.sleep ?? ((milliseconds, signal) => sleep(milliseconds, undefined, { signal })),
    );
    // The signal is read at each call, because interrupt puts a new controller in place of the
    // aborted one.
    this.request = (method, path, body) =>
      this.#ask(method, path, body, { signal: this.#interruption.signal });
    const setStatus = (patch: Partial<SyncStatus>) => this.setStatus(patch);
    this.setup = new KeySetup({ ring: this.ring, request: this.request, setStatus, logger: needs.logger });
    // Secrets may open only after start, so the keys are loaded again then.
    needs.secrets.onOpened(async () => {
      if (this.#isStarted && (await this.ring.loadAgain())) this.refresh();
    });
    this.#schedule = new SyncSchedule({
      runPass: (reason) => void this.runPass(reason),
      checkApproval: () => this.checkApproval(),
      lastChangeMark: () => this.#store.records.lastChangeMark(),
      waitingBytes: () => this.#store.records.waitingBytes(),
    });
  }

  /** Null while sync cannot run. */
  get session(): Readonly<Session> | null {
    return this.#session;
  }

  async start(): Promise<void> {
    this.#isStarted = true;
    await this.ring.load();
    // stop may have been called while the keys were loading.
    if (!this.#isStarted) return;
    // A time that was never stored turns into 0 and then into null. The values are set directly,
    // since refresh tells them together with the rest.
    this.#status = {
      ...this.#status,
      lastSyncedAt: Number(this.#store.records.getMeta('lastSyncedAt')) || null,
      overruled: this.#overruled(),
    };
    this.refresh();
  }

  /** A pass that is under way neither sends nor writes anything from here on. */
  stop(): Promise<void> {
    // Cleared first, so that a refresh from work that is still winding down does nothing.
    this.#isStarted = false;
    this.interrupt();
    return this.ring.idle();
  }

  /** Cuts short whatever runs, for what must not wait until a slow cloud has answered. `refresh` goes on from there. */
  interrupt(): void {
    this.#interruption.abort();
    // An aborted controller stays aborted, so later requests need a fresh one or they would fail
    // at once.
    this.#interruption = new AbortController();
    this.#endSession();
    this.#schedule.enter('resting');
  }

  getStatus(): SyncStatus {
    // A copy, so that no caller can change the engine's own status.
    return structuredClone(this.#status);
  }

  setStatus(patch: Partial<SyncStatus>): void {
    // keysOnDevice comes last and from the ring, so no patch can claim otherwise.
    this.#status = { ...this.#status, ...patch, keysOnDevice: this.ring.keys !== null };
    // While the keychain is still awaited, a lack of keys says nothing yet, so no trouble is
    // reported.
    this.#status.trouble = this.ring.awaitsKeychain
      ? null
      : syncTroubleOf(this.#status, this.#failures, Date.now());
    // Equal statuses are not told twice, which lets refresh be called freely.
    if (isDeepStrictEqual(this.#status, this.#told)) return;
    this.#told = this.#status;
    attempt(() => this.#needs.onStatus(this.getStatus()), undefined);
  }

  /** Works out where sync stands after the account or the keys changed, and starts or stops it to match. */
  refresh(): void {
    if (!this.#isStarted) return;
    const account = this.#needs.account.getAccount();
    // Has to come before the session is renewed: it drops the keys of another person, which must
    // not open a session for this one.
    if (account) this.#greet(account.userId);
    this.#renewSession(account);
    // Worked out before the patch below clears the reason, because #standing still reads the old
    // one.
    const standing = account ? this.#standing() : ({ state: 'off', reason: 'signed_out' } as const);
    this.setStatus({
      reason: null,
      step: null,
      pairingCode: null,
      shared: this.#sharedStatus(),
      ...standing,
    });
    if (this.#status.step === 'choose' && this.#status.accountHasKeys === null) void this.#probeAccountKeys();
    if (this.#needs.runsByItself === false) return;
    const isWaiting = this.#status.state === 'locked';
    // A paused ring keeps the schedule running although there is no session, as its passes look
    // for the keys to come back.
    const syncs = this.#session || this.ring.isPaused;
    this.#schedule.enter(syncs ? 'syncing' : isWaiting ? 'awaiting approval' : 'resting');
  }

  /** However many calls come during a pass, one more pass follows it. The reason only goes into the log. */
  async runPass(reason = 'manual'): Promise<SyncStatus> {
    if (this.#running) {
      // Three calls during a pass set the same flag and wait for that pass; the caller that began
      // it then runs the one that follows.
      this.#rerun = true;
      await this.#running;
      return this.getStatus();
    }
    this.#rerun = false;
    this.#running = this.turns
      .run(() => this.#pass(reason))
      .finally(() => {
        // Cleared before the waiting callers go on, so the rerun starts a pass and does not join
        // the finished one.
        this.#running = null;
      });
    await this.#running;
    return this.#rerun ? this.runPass('rerun') : this.getStatus();
  }

  readonly checkApproval = singleFlight(() =>
    this.turns.run(async () => {
      const account = this.#needs.account.getAccount();
      // Looked up inside the turn, since the account may have changed while this waited in the
      // queue.
      if (!account || !this.#isStarted) return;
      await this.setup
        .checkApproval(account)
        .catch((error) => this.#warn('Sync approval check failed', error));
      // Runs after a failed check too, as the failure is caught above.
      this.refresh();
    }),
  );

  onFocus(): void {
    if (Date.now() - this.#lastFocusAt < FOCUS_THROTTLE_MS) return;
    this.#lastFocusAt = Date.now();
    // Without a session there is nothing to pass, but a locked device may have been approved in
    // the meantime.
    if (this.#session) void this.runPass('focus');
    else if (this.#status.state === 'locked') void this.checkApproval();
  }

  /** A shared folder goes for the whole team, so only an admin or its creator may delete it. */
  canDeleteFolder(folderId: number): boolean {
    const space = this.#store.rows.folder(folderId)?.shared_space_id;
    // A folder that is not shared, or not found, has no space and needs no permission.
    if (!space || this.#needs.account.getOrg()?.role === 'admin') return true;
    // Who created the space is known through the session, so without one the answer is no.
    return this.#session?.sync.shared.isCreatorOf(space) ?? false;
  }

  /** How many notes were kept under another account than this one. */
  notesOfOthers({ userId }: SignedIn): number {
    // The owner is kept once for the whole database, not per note: if it is someone else, all
    // notes count, otherwise none.
    return this.#store.records.getMeta('owner') === userId ? 0 : this.#store.rows.countNotes();
  }

  adoptNotes({ userId }: SignedIn): void {
    this.#store.records.setMeta('owner', userId);
  }

  overruledTold(): void {
    this.#store.records.setMeta('overruled', '[]');
    this.setStatus({ overruled: [] });
  }

  /** The shared folders here that nobody else on the team can open. */
  async foldersHeldAlone(): Promise<FolderRow[]> {
    const account = this.#needs.account.getAccount();
    const shared = this.#store.rows.sharedFolders();
    if (!account || shared.length === 0) return [];
    const { request } = this;
    const { logger } = this.#needs;
    // Built for this one question, so that it can be answered without a session or an account key.
    const spaces = new SharedSpaces({ request, pins: this.#store.pins, keyGiven: () => undefined, logger });
    const alone = await spaces.heldAlone(account);
    return shared.filter((folder) => alone.includes(spaceOf(folder)));
  }

  takeBack(folders: readonly FolderRow[]): void {
    for (const folder of folders) this.#emit(this.#store.left.takeBack(spaceOf(folder)));
  }

  /** Notes stay. */
  async forgetKeys(status: Partial<SyncStatus>): Promise<void> {
    // Begun before the refresh and awaited after it, so the status changes without waiting for the
    // removal to finish.
    const forgotten = this.ring.forget();
    this.#status = { ...this.#status, lastSyncedAt: null, error: null, pending: 0, ...status };
    this.refresh();
    await forgotten;
  }

  /** Nothing that was known of one account holds for the next. */
  #greet(userId: string): void {
    if (userId !== this.#lastUserId) this.#status = { ...this.#status, accountHasKeys: null, error: null };
    this.#lastUserId = userId;
    const { records } = this.#store;
    // Notes without an owner go to the person whose keys are here, before the one who has just
    // signed in.
    if (records.getMeta('owner') === null) records.setMeta('owner', this.ring.keys?.userId ?? userId);
    if (!this.ring.keys || this.ring.keys.userId === userId) return;
    // Not awaited, as refresh runs in one go; a failure is only logged.
    this.ring.forget().catch((error) => this.#warn("Couldn't remove the sync keys", error));
    this.#status = { ...this.#status, lastSyncedAt: null, pending: 0 };
  }

  #standing(): Partial<SyncStatus> {
    const { keys } = this.ring;
    const { state, reason } = this.#status;
    if (this.#session) {
      // A refresh in the middle of a pass must not turn syncing into idle, nor wipe the error of
      // the last pass. After a sign-out the reason is still set, so that state is not kept.
      const isUnderWay = reason === null && ['syncing', 'idle', 'error'].includes(state);
      return isUnderWay ? {} : { state: 'idle', error: null, pending: this.#pending() };
    }
    if (this.ring.isPaused) return { state: 'needs_setup', step: 'choose' };
    // Without a session the ring gives out no accountKey, though the stored keys hold one: the
    // recovery key has yet to be confirmed.
    if (keys?.accountKey) return { state: 'needs_setup', step: 'confirm_recovery', error: null };
    if (keys?.pairingCode)
      return { state: 'locked', step: 'waiting_for_approval', pairingCode: keys.pairingCode };
    return { state: 'needs_setup', step: 'choose' };
  }

  #renewSession(account: SignedIn | null): void {
    const { accountKey } = this.ring;
    const current = this.#session;
    // An ordinary account refresh brings the same device and the same key bytes, and must not cut
    // off a pass. Registering again gives a new deviceId and so a new session.
    if (current && current.deviceId === account?.deviceId && accountKey?.equals(current.accountKey)) return;
    this.#endSession();
    if (!account || !accountKey) return;
    const ending = new AbortController();
    const { signal } = ending;
    const request: ApiRequest = async (method, path, body) => {
      signal.throwIfAborted();
      const answer = await this.#ask(method, path, body, { signal });
      // Checked again after the answer, so that nothing which arrives late is written for a
      // session that has ended.
      signal.throwIfAborted();
      return answer;
    };
    const sync = new PassWork({
      store: this.#store,
      person: { userId: account.userId, name: account.name, accountKey },
      getOrg: () => this.#needs.account.getOrg(),
      teamChanged: () => void this.#needs.account.refresh('team-changed'),
      tellShared: () => this.setStatus({ shared: this.#sharedStatus() }),
      translate: this.#needs.translate,
      request,
      // Gives other work a turn of the event loop during long loops, and stops the loop there if
      // the session has ended.
      breathe: () => nextTurn().then(() => signal.throwIfAborted()),
      emit: (effects) => this.#emit(effects),
      logger: this.#needs.logger,
    });
    this.#session = { ...account, accountKey, sync, request, ending };
  }

  #endSession(): void {
    this.#session?.ending.abort();
    this.#session = null;
  }

  readonly #probeAccountKeys = singleFlight(async () => {
    const userId = this.#lastUserId;
    try {
      const { wrappedByRecovery } = await fetchAccountKeys(this.request);
      // While the cloud was answering, another person may have signed in or the question may have
      // been settled, and then this answer is stale.
      const isStillOpen = userId === this.#lastUserId && this.#status.accountHasKeys === null;
      if (isStillOpen) this.setStatus({ accountHasKeys: wrappedByRecovery !== '' });
    } catch (error) {
      // accountHasKeys stays null, so the next refresh in that step asks again.
      this.#warn('Sync key probe failed', error);
    }
  });

  async #pass(reason: string): Promise<void> {
    if (this.ring.isPaused) await this.#lookForKeys();
    // Read after the look for keys, which may just have opened a session.
    const session = this.#session;
    if (!session) return this.refresh();
    this.setStatus({ state: 'syncing', pending: this.#pending() });
    try {
      // Comes before any exchange, or records could go out sealed with a key that the account has
      // since replaced.
      await this.setup.confirmStillCurrent(session, session.accountKey, session.request);
      const conflicts = await session.sync.exchangeAll();
      // The session may have ended after its last request, and then no success may be recorded for
      // it.
      session.ending.signal.throwIfAborted();
      const lastSyncedAt = Date.now();
      const { records } = this.#store;
      records.setMeta('lastSyncedAt', lastSyncedAt);
      // Reset before setStatus, which works out the trouble from this number.
      this.#failures = 0;
      this.setStatus({
        state: 'idle',
        lastSyncedAt,
        pending: this.#pending(),
        error: records.unreadable.size > 0 ? UNREADABLE : null,
        shared: this.#sharedStatus(),
      });
      this.#needs.logger.debug('Sync pass finished', { reason, conflicts }, 'sync');
      // After conflicts the next pass comes as soon as after a local write, not after the full
      // interval.
      this.#schedule.nextPassIn(conflicts > 0 ? LOCAL_WRITE_DELAY_MS : PASS_INTERVAL_MS);
    } catch (error) {
      // A 401 has ended the session itself, and the user must hear of it.
      if (session === this.#session || (statusOf(error) === 401 && this.#isStarted)) this.#passFailed(error);
    }
  }

  async #lookForKeys(): Promise<void> {
    if (await this.setup.areKeysBack().catch(() => false)) {
      this.ring.resume();
      return this.refresh();
    }
    // A failed pass that paused the keys counts as one and waits 2 minutes; a first look in vain
    // makes it two and waits 4.
    this.#schedule.nextPassIn(backOffMs(++this.#failures, 0));
  }

  #passFailed(failure: unknown): void {
    const error = errorInfo(failure);
    this.#warn('Sync pass failed', failure);
    const isSignedOut = statusOf(failure) === 401;
    if (!isSignedOut) this.#failures++;
    if (error.code === 'sync_not_set_up') {
      // The cloud's own refusal says that there are no keys; another key was found by asking.
      const accountHasKeys = statusOf(failure) === 0 && this.#status.accountHasKeys;
      // Paused and not forgotten, so that #lookForKeys can resume with the same keys.
      this.ring.pause();
      this.#status = { ...this.#status, error, accountHasKeys, pending: 0 };
      this.refresh();
    } else {
      const state = isSignedOut ? 'off' : 'error';
      this.setStatus({ state, error, pending: this.#pending(), shared: this.#sharedStatus() });
    }
    // Comes after the refresh above, which may change the phase of the schedule. After a 401 the
    // longest wait applies, since trying sooner is no use before a new sign-in.
    this.#schedule.nextPassIn(
      isSignedOut ? MAX_BACKOFF_MS : backOffMs(this.#failures, retryAfterMs(failure)),
    );
  }

  #emit(effects: SyncEffects): void {
    // A listener that throws must not make the pass count as failed.
    try {
      if (!effects.isEmpty) this.#needs.onRemoteChanges(effects);
      if (effects.overruled.length > 0) this.#noteOverruled(effects.overruled);
    } catch (error) {
      this.#needs.logger.warn('Applying sync effects failed', { error: messageOf(error) }, 'sync');
    }
  }

  /** Kept until a window has said so. Of one note that is told once, with what it lost last. */
  #noteOverruled(added: readonly OverruledNote[]): void {
    // A Map keeps the place of the first entry and the value of the last. With notes 1 and 2
    // stored and 1 overruled again, the order stays 1, 2 and note 1 carries the new loss.
    const byNote = new Map([...this.#overruled(), ...added].map((one) => [one.noteId, one]));
    // Of twelve notes the first two are dropped, so the stored list cannot grow without end.
    const overruled = [...byNote.values()].slice(-MOST_OVERRULED_TOLD);
    this.#store.records.setMeta('overruled', JSON.stringify(overruled));
    this.setStatus({ overruled });
  }

  #overruled(): OverruledNote[] {
    const stored = recordsOf(parseJson(this.#store.records.getMeta('overruled') ?? ''));
    // The stored text carries no types, so each field is brought into its own; mayReturn holds
    // only for a real true.
    return stored.map(({ noteId, title, keptId, mayReturn }) => ({
      noteId: Number(noteId),
      title: textOf(title),
      keptId: Number(keptId),
      mayReturn: mayReturn === true,
    }));
  }

  #pending(): number {
    return attempt(() => this.#store.records.pendingCount(), 0);
  }

  #sharedStatus() {
    return attempt(() => this.#session?.sync.shared.status() ?? null, null);
  }

  #warn(message: string, error: unknown): void {
    this.#needs.logger.warn(message, errorInfo(error), 'sync');
  }
}
