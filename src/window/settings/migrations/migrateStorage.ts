import type { Logger } from '../../../shared/logger.ts';
import { MIGRATIONS, settleFreshStorage } from './olderEntries.ts';

/** Brings the stored entries up to date. One that fails is tried again at the next start; the window opens all the same. */
export function migrateStorage(entries: Storage, log: Pick<Logger, 'info' | 'warn'>): void {
  settleFreshStorage(entries);
  for (const { migrate, until } of MIGRATIONS) {
    try {
      if (until && entries.getItem(until[0]) === until[1]) continue;
      migrate(entries, log);
      if (until) entries.setItem(...until);
    } catch (error) {
      log.warn('Failed to migrate settings', { migration: migrate.name, error: String(error) }, 'settings');
    }
  }
}
