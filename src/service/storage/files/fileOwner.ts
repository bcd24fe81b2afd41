import { attempt } from '../../../shared/attempt.ts';
import type { Store } from '../store.ts';

/** The number of the row; null when this database has purged it; undefined when it is another database's. */
export type FileOwner = number | null | undefined;

const IDENTITIES = { notes: 'client_note_id', transcriptions: 'client_transcription_id' } as const;

/** Whose a file is that lies beside the database, by the name that it got of its note or dictation. */
export function fileOwner(store: Store, table: keyof typeof IDENTITIES, name: string): FileOwner {
  if (/^\d+$/.test(name)) return ownerOfNumber(store, table, Number(name));
  const column = IDENTITIES[table];
  const identity = attempt(() => decodeURIComponent(name), name);
  const row = store.sql<number>(`SELECT id FROM ${table} WHERE ${column} = ?`).pluck();
  const purged = store.sql(`SELECT 1 FROM purged_${table} WHERE ${column} = ?`);
  return row.get(identity) ?? (purged.get(identity) ? null : undefined);
}

/** Of an earlier version's file. */
function ownerOfNumber(store: Store, table: string, id: number): FileOwner {
  const given = store.sql('SELECT 1 FROM numbered_files WHERE of_table = ? AND up_to >= ?');
  if (!given.get(table, id)) return undefined;
  return store.sql<number>(`SELECT id FROM ${table} WHERE id = ?`).pluck().get(id) ?? null;
}
