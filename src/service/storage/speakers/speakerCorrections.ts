import type { Store } from '../store.ts';
import type { NoteSpeakerEmbeddingRow } from './speakers.ts';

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
    const id = Number(insert.run(correction).lastInsertRowid);
    for (const voice of voices) this.ruleOut(correction.from_profile_id, voice, id);
    return id;
  }

  /** This voice, and any that is like it, is not that person's. */
  ruleOut(
    profileId: number | null,
    voice: NoteSpeakerEmbeddingRow,
    correctionId: number | null = null,
  ): void {
    const reject = this.#store.sql(`
      INSERT INTO speaker_profile_rejections (profile_id, note_id, speaker_id, embedding, correction_id)
      VALUES (@profileId, @note_id, @speaker_id, @embedding, @correctionId)`);
    reject.run({ ...voice, profileId, correctionId });
  }

  /** It is that person's after all, and so may be the like ones that were ruled out with it. */
  ruleIn(profileId: number, noteId: number, speakerId: string): void {
    const accept = this.#store.sql(`
      WITH wrong AS (SELECT id, correction_id FROM speaker_profile_rejections
        WHERE profile_id = @profileId AND note_id = @noteId AND speaker_id = @speakerId)
      DELETE FROM speaker_profile_rejections WHERE profile_id = @profileId
        AND (id IN (SELECT id FROM wrong) OR correction_id IN (SELECT correction_id FROM wrong))`);
    accept.run({ profileId, noteId, speakerId });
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
