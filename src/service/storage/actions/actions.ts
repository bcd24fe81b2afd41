import type { ActionItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Store } from '../store.ts';

const DEFAULT_ICON = 'sparkles';

const WRITABLE = ['name', 'description', 'prompt', 'icon', 'sort_order'] as const;
type ActionChanges = Partial<Pick<ActionItem, (typeof WRITABLE)[number]>>;

interface ActionAnswer extends IpcResult {
  action?: ActionItem;
}

const refused = (error: string) => ({ success: false as const, error });

/** Saved prompts that run over a note: some come with the application, the user writes others. */
export class Actions {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getActions(): ActionItem[] {
    return this.#store.operation('Error getting actions', () =>
      this.#store.sql<ActionItem>('SELECT * FROM actions ORDER BY sort_order, created_at').all(),
    );
  }

  getAction(id: number): ActionItem | null {
    return this.#store.operation('Error getting action', () => this.#row(id));
  }

  createAction(name: string, description: string, prompt: string, icon = DEFAULT_ICON): ActionAnswer {
    return this.#store.operation('Error creating action', () => {
      const action = {
        name: (name ?? '').trim(),
        description: (description ?? '').trim(),
        prompt: (prompt ?? '').trim(),
        icon: icon || DEFAULT_ICON,
      };
      if (!action.name) return refused('Action name is required');
      if (!action.prompt) return refused('Action prompt is required');
      const insert = this.#store.sql<ActionItem>(`
        INSERT INTO actions (name, description, prompt, icon, sort_order)
        SELECT @name, @description, @prompt, @icon, COALESCE(MAX(sort_order), 0) + 1 FROM actions
        RETURNING *`);
      return { success: true, action: insert.get(action) };
    });
  }

  /** Also of an action that comes with the application. An action that is gone answers success without one. */
  updateAction(id: number, updates: ActionChanges): ActionAnswer {
    return this.#store.operation('Error updating action', () => {
      const columns = WRITABLE.filter((column) => updates[column] !== undefined);
      if (columns.length === 0) return { success: false };
      const update = this.#store.sql<ActionItem>(`
        UPDATE actions SET ${columns.map((column) => `${column} = @${column}`).join()},
          updated_at = CURRENT_TIMESTAMP WHERE id = @id RETURNING *`);
      return { success: true, action: update.get({ ...updates, id }) };
    });
  }

  deleteAction(id: number): IpcResult & { id?: number } {
    return this.#store.operation('Error deleting action', () => {
      const action = this.#row(id);
      if (!action) return refused('Action not found');
      if (action.is_builtin) return refused('Cannot delete built-in actions');
      this.#store.sql('DELETE FROM actions WHERE id = ?').run(id);
      return { success: true, id };
    });
  }

  #row(id: number): ActionItem | null {
    return this.#store.sql<ActionItem>('SELECT * FROM actions WHERE id = ?').get(id) ?? null;
  }
}
