import type { UpdateRestartResult, UpdateState } from '../../shared/bridge/applicationRecords.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { PackageWatch } from './packageWatch.ts';
import type { UpdatePrefsStore } from './updatePrefsStore.ts';
import {
  initialUpdateState,
  reduceUpdateState,
  shouldCheck,
  shouldDownload,
  type UpdateEvent,
  type UpdaterSupport,
} from './updateState.ts';
import { createRestartGate, createUpdateScheduler } from './updateTimers.ts';

/** How one kind of installation is brought up to date. */
export interface UpdateClient {
  /** Answers the version of a newer release, or null. */
  check(): Promise<string | null>;
  /** Fetches the release that the last check has found. */
  download(onProgress: (percent: number) => void): Promise<void>;
  /** Puts a downloaded release in the place of the one that runs. Answers whether there was one. */
  install(): Promise<boolean>;
  /** macOS: its own updater has taken over a release, and puts it in place at any end of the application. */
  hasStagedUpdate?(): boolean;
}

export interface UpdateManagerNeeds {
  version: string;
  support: UpdaterSupport;
  /** Null where the application does not update itself. */
  client: UpdateClient | null;
  packageWatch?: Pick<PackageWatch, 'start' | 'stop'>;
  prefs: UpdatePrefsStore;
  /** While this answers true, no update restarts the application. */
  isBusy(): boolean;
  /** Ends the application and starts it again. */
  relaunch(): void;
  pushState(state: UpdateState): void;
  logger: Logger;
}

/** Looks for updates, fetches them and installs them: at the next end of the application, or when the user asks. */
export class UpdateManager {
  readonly #needs: UpdateManagerNeeds;
  #state: UpdateState;
  readonly #scheduler = createUpdateScheduler(() => void this.check());
  readonly #restartGate;
  #installsOnQuit = true;

  constructor(needs: UpdateManagerNeeds) {
    const { version: currentVersion, support, prefs, isBusy } = needs;
    this.#needs = needs;
    this.#state = initialUpdateState({ currentVersion, support, autoInstall: prefs.autoInstall });
    this.#restartGate = createRestartGate({
      isBusy,
      install: () => this.#installAndRestart(),
      onDeferred: () => this.#dispatch({ type: 'restart-deferred' }),
    });
  }

  getState(): UpdateState {
    return this.#state;
  }

  start(): void {
    const { supported, unsupportedReason: reason } = this.#state;
    if (supported) this.#scheduler.start();
    else this.#needs.logger.info('Update checks off', { reason }, 'updater');
    this.#needs.packageWatch?.start();
  }

  /** Settles when the feed has answered; a download then goes on by itself. */
  async check(): Promise<UpdateState> {
    const { client } = this.#needs;
    if (!client || !shouldCheck(this.#state)) return this.#state;
    this.#dispatch({ type: 'check-started' });
    try {
      const version = await client.check();
      if (version === null) this.#dispatch({ type: 'update-not-available', at: Date.now() });
      else this.#dispatch({ type: 'update-available', version });
      if (this.#state.status === 'downloading') void this.#download(client);
    } catch (error) {
      this.#fail(error);
    }
    return this.#state;
  }

  /** Begins to fetch an announced update, and does not wait for it. */
  download({ userRequested }: { userRequested: boolean }): UpdateState {
    const { client } = this.#needs;
    if (client && shouldDownload(this.#state, userRequested)) {
      this.#dispatch({ type: 'download-started' });
      void this.#download(client);
    }
    return this.#state;
  }

  async setAutoInstall(autoInstall: boolean): Promise<UpdateState> {
    await this.#needs.prefs.setAutoInstall(autoInstall);
    this.#dispatch({ type: 'auto-install-changed', autoInstall });
    return this.download({ userRequested: false });
  }

  async restartToInstall(): Promise<UpdateRestartResult> {
    const result = this.#state.status === 'ready' ? await this.#restartGate.request() : 'not-ready';
    return { result, state: this.#state };
  }

  /** In place of a restart, which would start the old release while the new one takes its place. */
  installStagedUpdate(): boolean {
    const isStaged = this.#needs.client?.hasStagedUpdate?.() ?? false;
    if (isStaged) void this.#installAndRestart();
    return isStaged;
  }

  /** For a restart that is no update: the program that is about to start again must stay as it is. */
  deferInstallOnQuit(): void {
    this.#installsOnQuit = false;
  }

  /** A downloaded update takes the old one's place now, so that the next start brings it. */
  async stop(): Promise<void> {
    this.#scheduler.stop();
    this.#needs.packageWatch?.stop();
    this.#restartGate.cancel();
    if (this.#installsOnQuit) await this.#install();
  }

  async #download(client: UpdateClient): Promise<void> {
    try {
      await client.download((percent) => this.#dispatch({ type: 'download-progress', percent }));
      this.#dispatch({ type: 'update-downloaded' });
    } catch (error) {
      this.#fail(error);
    }
  }

  /** The application ends only when the update stands in its place. */
  async #installAndRestart(): Promise<'installed' | 'not-ready'> {
    this.#dispatch({ type: 'restart-cleared' });
    if (!(await this.#install())) return 'not-ready';
    this.#needs.relaunch();
    return 'installed';
  }

  async #install(): Promise<boolean> {
    const { client, logger } = this.#needs;
    try {
      return (await client?.install()) ?? false;
    } catch (error) {
      logger.warn('An update could not be installed', { error: messageOf(error) }, 'updater');
      this.#dispatch({ type: 'install-failed' });
      return false;
    }
  }

  #fail(error: unknown): void {
    this.#needs.logger.warn('Update failed', { error: messageOf(error) }, 'updater');
    this.#dispatch({ type: 'error', at: Date.now() });
  }

  #dispatch(event: UpdateEvent): void {
    const next = reduceUpdateState(this.#state, event);
    if (next === this.#state) return;
    this.#state = next;
    this.#needs.pushState(next);
  }
}
