import { randomUUID } from 'node:crypto';
import type { FolderItem, SpaceItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import { listOf, parseJson } from '../../../shared/looseJson.ts';
import type { Store } from '../store.ts';
import { trimmed } from '../values.ts';
import { LISTED_NOTES } from './noteList.ts';

interface SpaceRow extends SpaceItem {
  /** Left by an earlier cloud service. */
  teams: string | null;
}
export type Space = Omit<SpaceRow, 'teams'> & { teams: unknown[] };

export interface FolderAnswer extends IpcResult {
  folder?: FolderItem;
}
interface FolderNoteCount {
  space_id: number;
  /** Null: the notes outside any folder. */
  folder_id: number | null;
  count: number;
}

const spaceFrom = (row: SpaceRow): Space => ({ ...row, teams: [...listOf(parseJson(row.teams ?? ''))] });

/** Only private spaces are left; others are on their way out. */
const SPACES = "(SELECT * FROM spaces WHERE kind = 'private' AND deleted_at IS NULL)";

/** Windows tell the reasons apart by these very words. */
const refused = (error: string) => ({ success: false as const, error });

/** SQL for the deleted folders that no note, live or deleted, points at any more. */
const ORPHANS = `
  SELECT id FROM folders WHERE deleted_at IS NOT NULL AND id NOT IN
    (SELECT folder_id FROM notes WHERE folder_id IS NOT NULL)`;

/** What notes lie in: folders, and the space that holds them. */
export class Containers {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getPrivateSpaceId(): number | null {
    return this.#store.operation('Error getting private space id', () => {
      const id = this.#store.sql<number | null>(`SELECT MIN(id) FROM ${SPACES}`);
      return id.pluck().get() ?? null;
    });
  }

  getSpaces(): Space[] {
    return this.#store.operation('Error getting spaces', () => {
      const rows = this.#store.sql<SpaceRow>(`SELECT * FROM ${SPACES} ORDER BY sort_order, id`);
      return rows.all().map(spaceFrom);
    });
  }

  getSpace(id: number | null): Space | null {
    return this.#store.operation('Error getting space', () => {
      const row = this.#store.sql<SpaceRow>(`SELECT * FROM ${SPACES} WHERE id = ?`).get(id);
      return row ? spaceFrom(row) : null;
    });
  }

  /** The private space keeps its name. */
  updateSpace(
    id: number,
    { name, emoji }: { name?: string | null; emoji?: string | null },
  ): IpcResult & { space?: Space } {
    return this.#store.operation('Error updating space', () => {
      if (!this.getSpace(id)) return refused('Space not found');
      if (name !== undefined) return refused('Cannot rename the private space');
      if (emoji === undefined) return { success: false };
      this.#store
        .sql('UPDATE spaces SET emoji = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?')
        .run(emoji, id);
      return { success: true, space: this.getSpace(id) ?? undefined };
    });
  }

  /** Of every space unless one is named. */
  getFolders(spaceId: number | null = null): FolderItem[] {
    return this.#store.operation('Error getting folders', () =>
      this.#store
        .sql<FolderItem>(`
          SELECT * FROM folders WHERE deleted_at IS NULL AND space_id = COALESCE(?, space_id)
          ORDER BY sort_order, created_at`)
        .all(spaceId),
    );
  }

  getFolderNoteCounts(): FolderNoteCount[] {
    return this.#store.operation('Error getting folder note counts', () =>
      this.#store
        .sql<FolderNoteCount>(`
          SELECT space_id, folder_id, COUNT(*) AS count FROM ${LISTED_NOTES} WHERE deleted_at IS NULL
          GROUP BY space_id, folder_id`)
        .all(),
    );
  }

  createFolder(name: string, spaceId?: number | null): FolderAnswer {
    return this.#store.operation('Error creating folder', () => {
      const stored = trimmed(name);
      if (!stored) return refused('Folder name is required');
      const space = this.getSpace(spaceId ?? this.getPrivateSpaceId());
      if (!space) return refused('Space not found');
      if (this.findLiveFolder(stored, space.id)) return refused('A folder with that name already exists');
      const insert = this.#store.sql<FolderItem>(`
        INSERT INTO folders (name, space_id, client_folder_id, sort_order)
        SELECT @name, @spaceId, @clientFolderId, COALESCE(MAX(sort_order), 0) + 1 FROM folders WHERE space_id = @spaceId
        RETURNING *`);
      return {
        success: true,
        folder: insert.get({ name: stored, spaceId: space.id, clientFolderId: randomUUID() }),
      };
    });
  }

  /** A shared folder takes its new name to the other members. */
  renameFolder(id: number, name: string): FolderAnswer {
    return this.#store.operation('Error renaming folder', () => {
      const folder = this.getLiveFolder(id);
      if (!folder) return refused('Folder not found');
      if (folder.is_default) return refused('Cannot rename default folders');
      const stored = trimmed(name);
      if (!stored) return refused('Folder name is required');
      const namesake = this.findLiveFolder(stored, folder.space_id);
      if (namesake && namesake.id !== folder.id) return refused('A folder with that name already exists');
      const rename = this.#store.sql<FolderItem>(`
        UPDATE folders SET name = @name, updated_at = CURRENT_TIMESTAMP,
          shared_name = CASE WHEN shared_space_id IS NULL THEN shared_name ELSE @name END
        WHERE id = @id RETURNING *`);
      return { success: true, folder: rename.get({ name: stored, id: folder.id }) };
    });
  }

  /**
   * Its notes go to Recently deleted. The folder waits, hidden, until none of them is left to bring it back. Where it has
   * more than `most`, these go alone, and the rest is left for the next call.
   */
  deleteFolder(id: number, most = -1): IpcResult & { id?: number; noteIds?: number[]; isLeft?: true } {
    return this.#store.operation('Error deleting folder', () => {
      const folder = this.getLiveFolder(id);
      if (!folder) return refused('Folder not found');
      if (folder.is_default) return refused('Cannot delete default folders');
      const now = this.#store.sql<string>('SELECT CURRENT_TIMESTAMP').pluck().get();
      const noteIds = this.#store
        .sql<number>(`
          UPDATE notes SET deleted_at = ?
          WHERE id IN (SELECT id FROM notes WHERE folder_id = ? AND deleted_at IS NULL LIMIT ?) RETURNING id`)
        .pluck()
        .all(now, folder.id, most);
      if (noteIds.length === most) return { success: true, id: folder.id, noteIds, isLeft: true };
      this.#store
        .sql('UPDATE folders SET deleted_at = @now, updated_at = @now WHERE id = @id')
        .run({ now, id: folder.id });
      this.purgeOrphanDeletedFolders();
      return { success: true, id: folder.id, noteIds };
    });
  }

  getLiveFolder(id: number): FolderItem | null {
    const folder = this.#store.sql<FolderItem>('SELECT * FROM folders WHERE id = ? AND deleted_at IS NULL');
    return folder.get(id) ?? null;
  }

  /** Names differ when their letters' case does. */
  findLiveFolder(name: string, spaceId: number | null): FolderItem | null {
    const folder = this.#store.sql<FolderItem>(
      'SELECT * FROM folders WHERE space_id = ? AND name = ? AND deleted_at IS NULL',
    );
    return folder.get(spaceId, name) ?? null;
  }

  /** Also of a deleted folder. Notes outside any folder count as "Personal". */
  getFolderName(id: number | null): string {
    return this.#store.sql<string>('SELECT name FROM folders WHERE id = ?').pluck().get(id) ?? 'Personal';
  }

  /** By a live folder of any space. */
  isFolderNameInUse(name: string): boolean {
    return (
      this.#store.sql('SELECT 1 FROM folders WHERE name = ? AND deleted_at IS NULL').get(name) !== undefined
    );
  }

  /** Meetings have a folder of their own. Null: the root of the space. */
  defaultFolderIdFor(noteType: string, spaceId: number): number | null {
    const folder = this.#store.sql<number>(`
      SELECT id FROM folders WHERE space_id = ? AND name = ? AND is_default = 1 AND deleted_at IS NULL ORDER BY id`);
    return folder.pluck().get(spaceId, noteType === 'meeting' ? 'Meetings' : 'Personal') ?? null;
  }

  /** Part of the caller's operation, like the purge below. `condition` is SQL over the columns of `agent_conversations`. */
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
