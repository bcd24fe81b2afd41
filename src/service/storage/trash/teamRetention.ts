import type { TeamPolicy } from '../../../shared/bridge/accountRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Store } from '../store.ts';
import type { RecentlyDeleted } from './recentlyDeleted.ts';
import { notesToExpire, type SharedNote } from './retentionPolicy.ts';

const STARTUP_DELAY_MS = 60_000;
/** Signing in changes the account several times in a row. */
const CHANGE_DEBOUNCE_MS = 10_000;

export interface TeamAccount {
  getOrg(): { policy: Pick<TeamPolicy, 'retentionDays'> } | null;
  /** Answers how to stop listening. */
  onChange(listener: () => void): () => void;
}

interface TeamRetentionNeeds {
  database: Store;
  account: TeamAccount;
  trash: Pick<RecentlyDeleted, 'deleteNotes'>;
  logger: Logger;
}

const SHARED_NOTES = `
  SELECT n.id, n.created_at, n.updated_at FROM notes n JOIN folders f ON f.id = n.folder_id
  WHERE f.shared_space_id IS NOT NULL AND n.deleted_at IS NULL ORDER BY n.id`;

/**
 * Moves notes in shared folders to Recently deleted once the team's time for them is over. There anybody can still
 * bring them back.
 */
export class TeamRetention {
  readonly #needs: TeamRetentionNeeds;
  #timer: NodeJS.Timeout | undefined;
  #unsubscribe: (() => void) | undefined;

  constructor(needs: TeamRetentionNeeds) {
    this.#needs = needs;
  }

  /** For when the stored account is loaded: the first pass must know the team's real policy. */
  start(): void {
    if (this.#unsubscribe) return;
    this.#schedule(STARTUP_DELAY_MS);
    this.#unsubscribe = this.#needs.account.onChange(() => this.#schedule(CHANGE_DEBOUNCE_MS));
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#unsubscribe?.();
  }

  /** Answers which notes it moved. */
  run(): number[] {
    const { database, account, trash, logger } = this.#needs;
    try {
      const retentionDays = account.getOrg()?.policy.retentionDays;
      const shared = database.sql<SharedNote>(SHARED_NOTES).all();
      const expired = notesToExpire(shared, retentionDays, Date.now());
      const moved = database.quietOperation('Error expiring shared notes', () => trash.deleteNotes(expired));
      if (moved.length > 0) {
        const figures = { notes: moved.length, retentionDays };
        logger.info('Team retention moved shared notes to Recently deleted', figures, 'notes');
      }
      return moved;
    } catch (error) {
      logger.warn('Team retention pass failed', { error: String(error) }, 'notes');
      return [];
    }
  }

  #schedule(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.run(), delay).unref();
  }
}
