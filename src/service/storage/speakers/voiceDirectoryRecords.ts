import { createHash } from 'node:crypto';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { SpeakerMapping, VoiceDirectoryTotals } from '../../../shared/bridge/speakerRecords.ts';
import type { SplitSides } from '../../../shared/speakers/grouping/linkRules.ts';
import type { Store } from '../store.ts';
import type { NoteSpeakerEmbeddingRow, SpeakerProfileRow } from './speakers.ts';

export interface DirectoryNoteRow
  extends Pick<
    NoteItem,
    'id' | 'title' | 'created_at' | 'participants' | 'transcript_meta' | 'audio_duration_seconds'
  > {
  event_start?: string | null;
  event_end?: string | null;
  event_all_day?: number | null;
  /** Changes when the transcript or any of this does. */
  state: string;
}

/** All that grouping the voices reads, but for the transcripts: those of a year are read one by one. */
export interface DirectorySnapshot {
  notes: readonly DirectoryNoteRow[];
  embeddings: readonly NoteSpeakerEmbeddingRow[];
  mappings: readonly SpeakerMapping[];
  profiles: readonly SpeakerProfileRow[];
  contacts: ReadonlyArray<{ email: string; display_name: string | null }>;
  skippedKeys: ReadonlySet<string>;
  splitSides: ReadonlyMap<string, SplitSides>;
}

export interface VoiceApplyRow {
  id: number;
  profile_id: number;
  created_profile: number;
  /** JSON; null where the profile was made by this confirm. */
  profile_before: string | null;
  profile_after_count: number | null;
  display_name: string;
  /** JSON: what was written, note by note. */
  members: string;
  split_id: number | null;
}

const VOICED_NOTES = '(SELECT note_id FROM note_speaker_embeddings)';
const LIVE_VOICED_NOTES = `(SELECT id FROM notes WHERE deleted_at IS NULL AND id IN ${VOICED_NOTES})`;

/** Of what is read here, and of nothing else that is written in a note. */
const CHANGES = '(SELECT changes FROM voiced_note_changes WHERE note_id = n.id)';

/** Counts, lengths and first bytes stand in for contents, and no note is read, so that asking costs next to nothing. */
const DATA_STATE = [
  `SELECT note_id, changes FROM voiced_note_changes WHERE note_id IN ${VOICED_NOTES} ORDER BY note_id`,
  `SELECT note_id, speaker_id, length(embedding), hex(substr(embedding, 1, 8)) FROM note_speaker_embeddings
    ORDER BY note_id, speaker_id`,
  'SELECT note_id, speaker_id, profile_id FROM speaker_mappings ORDER BY note_id, speaker_id',
  `SELECT id, display_name, email, sample_count, updated_at, hex(substr(embedding, 1, 8)) FROM speaker_profiles
    ORDER BY id`,
  'SELECT count(*), max(rowid) FROM voice_directory_skips',
  'SELECT count(*), max(split_id) FROM voice_directory_splits',
  'SELECT count(*) FROM contacts',
];

/** What the Voices screen reads, and the user's decisions on it with all that an undo needs. */
export class VoiceDirectoryRecords {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  readSnapshot(): DirectorySnapshot {
    return {
      notes: this.#all(`
        SELECT n.id, n.title, n.created_at, n.participants, n.transcript_meta, n.audio_duration_seconds,
          e.start_time AS event_start, e.end_time AS event_end, e.is_all_day AS event_all_day,
          concat_ws('|', ${CHANGES}, e.start_time, e.end_time) AS state
        FROM notes n LEFT JOIN calendar_events e ON e.id = n.calendar_event_id
        WHERE n.id IN ${LIVE_VOICED_NOTES}`),
      embeddings: this.#all(`SELECT * FROM note_speaker_embeddings WHERE note_id IN ${LIVE_VOICED_NOTES}`),
      ...this.readNames(),
      contacts: this.#all('SELECT email, display_name FROM contacts'),
      skippedKeys: new Set(
        this.#store.sql<string>('SELECT item_key FROM voice_directory_skips').pluck().all(),
      ),
      splitSides: this.#splitSides(),
    };
  }

  readTranscript(noteId: number): string | null {
    return (
      this.#store.sql<string | null>('SELECT transcript FROM notes WHERE id = ?').pluck().get(noteId) ?? null
    );
  }

  readNames(): Pick<DirectorySnapshot, 'mappings' | 'profiles'> {
    return {
      mappings: this.#all(`SELECT * FROM speaker_mappings WHERE note_id IN ${LIVE_VOICED_NOTES}`),
      profiles: this.#all('SELECT * FROM speaker_profiles ORDER BY id'),
    };
  }

  /** Changes when a snapshot would, or when the caller's own inputs do. */
  fingerprint(inputs: unknown): string {
    const state = DATA_STATE.map((query) => this.#store.sql(query).raw().all());
    return createHash('sha1')
      .update(JSON.stringify([state, inputs]))
      .digest('hex');
  }

  /** Null where the data have changed since. */
  readTotals(fingerprint: string): VoiceDirectoryTotals | null {
    const totals = this.#store.sql<string>(
      "SELECT value FROM voice_groups WHERE of = 'totals' AND state = ?",
    );
    return JSON.parse(totals.pluck().get(fingerprint) ?? 'null');
  }

  keepTotals(fingerprint: string, totals: VoiceDirectoryTotals): void {
    this.#keep('totals', fingerprint, totals);
  }

  readGroups(signature: string): number[][] | null {
    const groups = this.#store.sql<string>(
      "SELECT value FROM voice_groups WHERE of = 'groups' AND state = ?",
    );
    return JSON.parse(groups.pluck().get(signature) ?? 'null');
  }

  keepGroups(signature: string, groups: readonly number[][]): void {
    this.#keep('groups', signature, groups);
  }

  /** Items on different sides never share a card again. Answers the split's id. */
  writeSplit(...sides: [readonly string[], readonly string[]]): number {
    return this.#store.operation('Error splitting voices', () => {
      const id = this.#next('SELECT max(split_id) FROM voice_directory_splits');
      const insert = this.#store.sql(
        'INSERT OR REPLACE INTO voice_directory_splits (split_id, item_key, side) VALUES (?, ?, ?)',
      );
      for (const [side, keys] of sides.entries()) for (const key of keys) insert.run(id, key, side);
      return id;
    });
  }

  deleteSplit(id: number): boolean {
    return this.#store.sql('DELETE FROM voice_directory_splits WHERE split_id = ?').run(id).changes > 0;
  }

  /** Answers the skip's id. */
  writeSkip(voices: ReadonlyArray<{ key: string; noteId: number; speakerId: string }>): number {
    return this.#store.operation('Error skipping voices', () => {
      const id = this.#next('SELECT max(skip_group) FROM voice_directory_skips');
      const insert = this.#store.sql(`
        INSERT OR REPLACE INTO voice_directory_skips (item_key, note_id, speaker_id, skip_group)
        VALUES (@key, @noteId, @speakerId, @id)`);
      for (const voice of voices) insert.run({ ...voice, id });
      return id;
    });
  }

  deleteSkip(id: number): boolean {
    return this.#store.sql('DELETE FROM voice_directory_skips WHERE skip_group = ?').run(id).changes > 0;
  }

  recordApply(apply: Omit<VoiceApplyRow, 'id'>): number {
    const insert = this.#store.sql(`
      INSERT INTO voice_directory_applies
        (profile_id, created_profile, profile_before, profile_after_count, display_name, members, split_id)
      VALUES
        (@profile_id, @created_profile, @profile_before, @profile_after_count, @display_name, @members, @split_id)`);
    return Number(insert.run(apply).lastInsertRowid);
  }

  /** Null once it is undone. */
  getOpenApply(id: number): VoiceApplyRow | null {
    const apply = this.#store.sql<VoiceApplyRow>(
      'SELECT * FROM voice_directory_applies WHERE id = ? AND undone_at IS NULL',
    );
    return apply.get(id) ?? null;
  }

  markApplyUndone(id: number): void {
    this.#store.sql('UPDATE voice_directory_applies SET undone_at = CURRENT_TIMESTAMP WHERE id = ?').run(id);
  }

  #keep(of: 'totals' | 'groups', state: string, value: unknown): void {
    this.#store
      .sql('INSERT OR REPLACE INTO voice_groups (of, state, value) VALUES (?, ?, ?)')
      .run(of, state, JSON.stringify(value));
  }

  #splitSides(): Map<string, SplitSides> {
    const sides = new Map<string, Map<number, number>>();
    type Row = { split_id: number; item_key: string; side: number };
    for (const { split_id, item_key, side } of this.#all<Row>('SELECT * FROM voice_directory_splits')) {
      sides.set(item_key, (sides.get(item_key) ?? new Map<number, number>()).set(split_id, side));
    }
    return sides;
  }

  #all<Row>(query: string): Row[] {
    return this.#store.sql<Row>(query).all();
  }

  #next(highest: string): number {
    return (this.#store.sql<number | null>(highest).pluck().get() ?? 0) + 1;
  }
}
