import { randomUUID } from 'node:crypto';
import { type Fields, textOf, textOrNull } from '../../../shared/looseJson.ts';
import type { Store } from '../../storage/store.ts';
import type { Applied, RowVersion } from './pulledRecord.ts';
import type { SyncEffects } from './syncEffects.ts';
import { entrySourceOf } from './unknownFields.ts';

/** Dictionary words and snippets: each is its own id, and has one more column. */
const ENTRIES = {
  dictionary: {
    table: 'custom_dictionary',
    clientId: 'client_dict_id',
    key: 'word',
    detail: 'source',
    detailOf: ({ source }: Fields) => entrySourceOf(source),
    effect: 'dictionary',
  },
  snippet: {
    table: 'snippets',
    clientId: 'client_snippet_id',
    key: 'trigger',
    detail: 'replacement',
    detailOf: ({ replacement }: Fields) => textOf(replacement),
    effect: 'snippets',
  },
} as const;

export function applyEntry(
  store: Store,
  kind: keyof typeof ENTRIES,
  { local_id, payload }: RowVersion,
  effects: SyncEffects,
): Applied {
  const { table, clientId, key, detail, detailOf, effect } = ENTRIES[kind];
  effects[effect] = true;
  const [kept, ...doubles] = store
    .sql<number>(`SELECT id FROM ${table} WHERE lower(${key}) = ? ORDER BY deleted_at IS NOT NULL, id`)
    .pluck()
    .all(local_id);
  // A double that an earlier version left would stand in the way of a new spelling.
  for (const id of payload ? doubles : [kept, ...doubles])
    store.sql(`DELETE FROM ${table} WHERE id = ?`).run(id);
  if (!payload) return 'written';
  const values = [textOrNull(payload[key]) ?? local_id, detailOf(payload)];
  if (kept === undefined) {
    store
      .sql(
        `INSERT OR IGNORE INTO ${table} (${key}, ${detail}, ${clientId}, updated_at) VALUES (?, ?, ?, CURRENT_TIMESTAMP)`,
      )
      .run(...values, randomUUID());
  } else {
    store
      .sql(
        `UPDATE ${table} SET ${key} = ?, ${detail} = ?, deleted_at = NULL, updated_at = CURRENT_TIMESTAMP WHERE id = ?`,
      )
      .run(...values, kept);
  }
  return 'written';
}
