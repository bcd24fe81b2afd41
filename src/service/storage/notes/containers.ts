import type { FolderItem, NoteType, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import type { Store } from '../store.ts';

interface SpaceRow extends SpaceItem {
  /** Left by an earlier cloud service. */
  teams: string | null;
}
export type Space = Omit<SpaceRow, 'teams'> & { teams: unknown[] };

function listFrom(text: string | null): unknown[] {
  try {
    const list: unknown = JSON.parse(text ?? '');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

/** SQL for the deleted folders that no note, live or deleted, points at any more. */
const ORPHANS = `
  SELECT id FROM folders WHERE deleted_at IS NOT NULL AND id NOT IN
    (SELECT folder_id FROM notes WHERE folder_id IS NOT NULL)`;

/**
 * Spaces and folders, as far as notes, Recently deleted and chats all need them. What deletes here is part of the
 * caller's operation.
 */
export class Containers {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getPrivateSpaceId(): number | null {
    return this.#store.operation('Error getting private space id', () => {
      const id = this.#store.sql<number | null>(
        "SELECT MIN(id) FROM spaces WHERE kind = 'private' AND deleted_at IS NULL",
      );
      return id.pluck().get() ?? null;
    });
  }

  /** Only private spaces are left; others are on their way out. */
  getSpace(id: number): Space | null {
    return this.#store.operation('Error getting space', () => {
      const row = this.#store
        .sql<SpaceRow>("SELECT * FROM spaces WHERE id = ? AND kind = 'private' AND deleted_at IS NULL")
        .get(id);
      return row ? { ...row, teams: listFrom(row.teams) } : null;
    });
  }

  getLiveFolder(id: number): FolderItem | null {
    const folder = this.#store.sql<FolderItem>('SELECT * FROM folders WHERE id = ? AND deleted_at IS NULL');
    return folder.get(id) ?? null;
  }

  /** Also of a deleted folder. Notes outside any folder count as "Personal". */
  getFolderName(id: number | null): string {
    return this.#store.sql<string>('SELECT name FROM folders WHERE id = ?').pluck().get(id) ?? 'Personal';
  }

  /** Meetings have a folder of their own. Null: the root of the space. */
  defaultFolderIdFor(noteType: NoteType, spaceId: number): number | null {
    const folder = this.#store.sql<number>(`
      SELECT id FROM folders WHERE space_id = ? AND name = ? AND is_default = 1 AND deleted_at IS NULL ORDER BY id`);
    return folder.pluck().get(spaceId, noteType === 'meeting' ? 'Meetings' : 'Personal') ?? null;
  }

  /** `condition` is SQL over the columns of `agent_conversations`. */
  deleteConversationsWhere(condition: string, ...values: unknown[]): void {
    const chosen = `SELECT id FROM agent_conversations WHERE ${condition}`;
    this.#store.sql(`DELETE FROM agent_messages WHERE conversation_id IN (${chosen})`).run(...values);
    this.#store.sql(`DELETE FROM agent_conversations WHERE ${condition}`).run(...values);
  }

  /** Answers the ids of the folders that went. */
  purgeOrphanDeletedFolders(): number[] {
    this.deleteConversationsWhere(`folder_id IN (${ORPHANS})`);
    return this.#store.sql<number>(`DELETE FROM folders WHERE id IN (${ORPHANS}) RETURNING id`).pluck().all();
  }
}
