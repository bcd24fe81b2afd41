import type { SyncResult } from '../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import type { SignedIn } from './keys/keySetup.ts';
import type { SyncAccount, SyncEngine } from './syncEngine.ts';
import { errorInfo, SyncError } from './syncError.ts';
import { SYNC_BASE } from './syncRequest.ts';

type Session = NonNullable<SyncEngine['session']>;

export type SyncActions = ReturnType<typeof syncActions>;

/** What a person does with sync. Each failure is an answer with a code. */
export function syncActions(engine: SyncEngine, account: SyncAccount, logger: Logger) {
  const { setup, ring } = engine;

  async function answering<Result extends SyncResult>(
    act: () => Result | Promise<Result>,
  ): Promise<Result | SyncResult> {
    try {
      return await act();
    } catch (error) {
      const { code, message } = errorInfo(error);
      // The message of a malformed key may quote what was typed.
      logger.warn('Sync key step failed', code === 'malformed' ? { code } : { code, message }, 'sync');
      return { success: false, error: code, message };
    }
  }

  /** Waits for a running pass, and leaves the engine where the step has put it. */
  const inTurn = <Result extends SyncResult>(act: () => Result | Promise<Result>) =>
    engine.turns.run(() => answering(act).finally(() => engine.refresh()));

  async function signedIn(): Promise<SignedIn> {
    const current = account.getAccount();
    if (!current) throw new SyncError('signed_out', 'Sign in to use sync.');
    if (!(await ring.isAvailable()))
      throw new SyncError('secure_storage_unavailable', "This device can't store keys safely.");
    await ring.loadAgain();
    return current;
  }

  /** Another person's notes go into nobody's account unasked. */
  async function withOwnNotes<Result extends SyncResult>(
    act: (account: SignedIn) => Promise<Result>,
  ): Promise<Result | SyncResult> {
    const current = await signedIn();
    const notes = engine.notesOfOthers(current);
    if (notes > 0) return { success: false, error: 'notes_of_another_account', notes };
    engine.adoptNotes(current);
    return act(current);
  }

  const unlocked =
    <Result extends SyncResult>(act: (session: Session) => Result | Promise<Result>) =>
    async (): Promise<Result | SyncResult> => {
      await signedIn();
      return engine.session ? act(engine.session) : { success: false, error: 'locked' };
    };

  async function thenPass<Result extends SyncResult>(reason: string, step: Promise<Result>): Promise<Result> {
    const result = await step;
    if (result.success) void engine.runPass(reason);
    return result;
  }

  return {
    enable: (): ReturnType<typeof setup.enable> =>
      inTurn(() => withOwnNotes((current) => setup.enable(current))),
    confirmRecoverySaved: (lastGroup: string) => inTurn(() => setup.confirmRecoverySaved(lastGroup)),
    unlockWithRecovery: (typed: string) =>
      inTurn(() => withOwnNotes((current) => setup.unlockWithRecovery(current, typed))),
    adoptNotes: () =>
      inTurn(async () => {
        engine.adoptNotes(await signedIn());
        return { success: true };
      }),
    requestApproval: (): ReturnType<typeof setup.requestApproval> =>
      inTurn(() => withOwnNotes((current) => setup.requestApproval(current))),
    cancelApproval: () => inTurn(() => setup.cancelApproval()),
    listPendingDevices: () => answering(unlocked(() => setup.listPendingDevices())),
    approveDevice: (id: string, code: string) =>
      answering(unlocked((session) => setup.approveDevice(session, session.accountKey, id, code))),
    ignoreDevice: (id: string) => setup.ignoreDevice(id),
    /** After a pass: another device may have shared the folder already, and it cannot lie in two spaces. */
    async shareFolder(folderId: number) {
      await engine.runPass('share');
      return thenPass('share', inTurn(unlocked(({ sync }) => sync.shared.share(folderId))));
    },
    openSharedFolder: (spaceId: string) =>
      thenPass('accept', inTurn(unlocked(({ sync }) => sync.shared.accept(spaceId)))),
    newReadersTold: () => answering(unlocked(({ sync }) => sync.shared.newReadersTold())),
    trustMemberKey: (userId: string, safetyNumber: string) =>
      thenPass('trust', inTurn(unlocked(({ sync }) => sync.shared.trust(userId, safetyNumber)))),
    listTeamKeys: () =>
      inTurn(unlocked(async ({ sync }) => ({ success: true, members: await sync.shared.teamKeys() }))),
    disable() {
      engine.interrupt();
      return inTurn(async () => {
        await engine.forgetKeys({ accountHasKeys: null });
        return { success: true };
      });
    },
    /** By name. Their keys go with the synced data. */
    foldersHeldAlone: () =>
      answering(async () => ({
        success: true,
        folders: (await engine.foldersHeldAlone())
          .filter(({ deleted_at }) => deleted_at === null)
          .map(({ name }) => name),
      })),
    /** For somebody who has lost the recovery key and every device, so it needs no key. */
    deleteSyncedData() {
      engine.interrupt();
      return inTurn(async () => {
        if (!account.getAccount()) throw new SyncError('signed_out', 'Sign in to delete synced data.');
        const heldAlone = await engine.foldersHeldAlone();
        await engine.request('DELETE', SYNC_BASE, { confirm: 'delete' });
        engine.takeBack(heldAlone);
        await engine.forgetKeys({ accountHasKeys: false });
        return { success: true };
      });
    },
  };
}
