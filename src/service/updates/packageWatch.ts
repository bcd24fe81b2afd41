/*
 * Compares the folder this program runs from with the one that the newest installation resolves
 * to, at the start and at each change in the installations folder. Once they differ, it waits for
 * a calm moment and hands over through `startAgain`. `stop` ends both the watching and the
 * waiting.
 */
import { type FSWatcher, realpathSync, watch } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../shared/attempt.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { onceCalm } from '../core/onceCalm.ts';
import type { ApplicationFolders } from '../core/processes/applicationFolders.ts';
import { installationsFolder, NEWEST_INSTALLATION } from '../core/processes/packageFolder.ts';

interface PackageWatchNeeds {
  folders: Pick<ApplicationFolders, 'source'>;
  isBusy(): boolean;
  /** Ends this version and starts the newest, with the same windows. */
  startAgain(): void;
  logger: Logger;
}

/** Notices that the system's package manager has installed another version, and has it take over when nothing is busy. */
export class PackageWatch {
  readonly #needs: PackageWatchNeeds;
  #watcher: FSWatcher | undefined;
  /**
   * Cancels the wait, and by being set also marks that one has begun.
   */
  #giveUp: (() => void) | undefined;

  constructor(needs: PackageWatchNeeds) {
    this.#needs = needs;
  }

  start(): void {
    const { folders, logger } = this.#needs;
    const folder = installationsFolder(folders);
    if (!folder) return;
    const look = () => {
      // Nothing is there after a removal
      const newest = attempt(() => realpathSync(join(folder, NEWEST_INSTALLATION)), folders.source);
      if (newest !== folders.source) this.#giveWay();
    };
    try {
      this.#watcher = watch(folder, look).on('error', () => this.#watcher?.close());
    } catch (error) {
      // Not fatal: the single look below still takes place.
      logger.warn('Cannot notice other versions', { error: messageOf(error) }, 'updater');
    }
    // Catches a version that was installed before the watcher existed.
    look();
  }

  stop(): void {
    this.#watcher?.close();
    this.#giveUp?.();
  }

  #giveWay(): void {
    // One installation can cause several folder events, and only the first may begin a wait.
    if (this.#giveUp) return;
    const { isBusy, startAgain, logger } = this.#needs;
    logger.info('Another version is installed, and waits until nothing is busy', {}, 'updater');
    this.#giveUp = onceCalm(isBusy, () => {
      this.stop();
      logger.info('The other version takes over', {}, 'updater');
      startAgain();
    });
  }
}
