import type { SpeakerProfile } from '../../../shared/bridge/speakerRecords.ts';
import type { Store } from '../store.ts';

export interface SpeakerProfileRow extends SpeakerProfile {
  /** The voice: 512 little-endian 32-bit floats. */
  embedding: Buffer;
}

export class Speakers {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  findProfileByEmail(email: string | null): SpeakerProfileRow | null {
    const profile = this.#store.sql<SpeakerProfileRow>(
      'SELECT * FROM speaker_profiles WHERE lower(email) = ?',
    );
    return profile.get(email?.trim().toLowerCase() || null) ?? null;
  }

  getNoteIdsWithSpeakerEmbeddings(): number[] {
    const ids = this.#store.sql<number>(
      'SELECT DISTINCT note_id FROM note_speaker_embeddings ORDER BY note_id',
    );
    return ids.pluck().all();
  }
}
