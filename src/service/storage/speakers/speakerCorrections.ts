import type { TableGroup } from '../schema/tables.ts';
import type { Store } from '../store.ts';
import type { NoteSpeakerEmbeddingRow } from './speakers.ts';

/** Names from the Voices screen that are older than the `source` column are known by that screen's own records. */
const MARK_VOICES_NAMES = `
  UPDATE speaker_mappings SET source = 'voices' WHERE source IS NULL AND (note_id, speaker_id) IN (
    SELECT json_extract(a.members, m.fullkey || '.noteId'), s.value
    FROM voice_directory_applies a, json_each(iif(json_valid(a.members), a.members, '[]')) m,
      json_each(iif(m.type = 'object', m.value, '{}'), '$.speakers') s
    WHERE a.undone_at IS NULL AND typeof(m.key) = 'integer')`;

export const speakerProvenanceTables: TableGroup = {
  addedTo: { speaker_mappings: { source: 'TEXT', similarity: 'REAL', created_at: 'DATETIME' } },
  tables: {
    // A row holds the voice itself, so it outlives the note in which the voice was heard.
    speaker_profile_rejections: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        profile_id INTEGER NOT NULL REFERENCES speaker_profiles(id) ON DELETE CASCADE,
        note_id INTEGER,
        speaker_id TEXT,
        embedding BLOB NOT NULL,
        correction_id INTEGER,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP`,
    },
    speaker_corrections: {
      columns: `
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        note_id INTEGER NOT NULL,
        speaker_id TEXT NOT NULL,
        from_profile_id INTEGER,
        to_profile_id INTEGER,
        from_name TEXT,
        to_name TEXT,
        items TEXT NOT NULL,
        profile_before TEXT,
        profile_after TEXT,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        undone_at DATETIME`,
    },
  },
  indexes: `
    CREATE INDEX IF NOT EXISTS idx_speaker_profile_rejections_profile ON speaker_profile_rejections (profile_id)`,
  migrate: (db) => void db.exec(MARK_VOICES_NAMES),
};

export interface SpeakerCorrectionRow {
  id: number;
  note_id: number;
  speaker_id: string;
  from_profile_id: number | null;
  to_profile_id: number | null;
  from_name: string | null;
  to_name: string | null;
  /** JSON: what changed in other meetings. */
  items: string;
  /** JSON: the old profile's voice, where the correction rebuilt it. */
  profile_before: string | null;
  profile_after: string | null;
}

/** For each profile, the voices that the user said it is not. */
export type Rejections = ReadonlyMap<number, readonly Uint8Array[]>;

/** What the user's corrections of automatic names changed, and which voices they ruled out. */
export class SpeakerCorrections {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getSpeakerProfileRejections(): Rejections {
    const rows = this.#store.sql<{ profile_id: number; embedding: Uint8Array }>(
      'SELECT profile_id, embedding FROM speaker_profile_rejections ORDER BY id',
    );
    const rejections = new Map<number, Uint8Array[]>();
    for (const { profile_id, embedding } of rows.all()) {
      rejections.set(profile_id, [...(rejections.get(profile_id) ?? []), embedding]);
    }
    return rejections;
  }

  /** Rules the voices out for the profile that was corrected away from. Answers the record's id. */
  record(correction: Omit<SpeakerCorrectionRow, 'id'>, voices: readonly NoteSpeakerEmbeddingRow[]): number {
    const insert = this.#store.sql(`
      INSERT INTO speaker_corrections (note_id, speaker_id, from_profile_id, to_profile_id, from_name, to_name,
        items, profile_before, profile_after)
      VALUES (@note_id, @speaker_id, @from_profile_id, @to_profile_id, @from_name, @to_name,
        @items, @profile_before, @profile_after)`);
    const reject = this.#store.sql(`
      INSERT INTO speaker_profile_rejections (profile_id, note_id, speaker_id, embedding, correction_id)
      VALUES (@profileId, @note_id, @speaker_id, @embedding, @id)`);
    const id = Number(insert.run(correction).lastInsertRowid);
    for (const voice of voices) reject.run({ ...voice, profileId: correction.from_profile_id, id });
    return id;
  }

  /** Null once it is undone. */
  getOpenCorrection(id: number): SpeakerCorrectionRow | null {
    const correction = this.#store.sql<SpeakerCorrectionRow>(
      'SELECT * FROM speaker_corrections WHERE id = ? AND undone_at IS NULL',
    );
    return correction.get(id) ?? null;
  }

  markUndone(id: number): void {
    this.#store.sql('DELETE FROM speaker_profile_rejections WHERE correction_id = ?').run(id);
    this.#store.sql('UPDATE speaker_corrections SET undone_at = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }
}
