import { deserialize, serialize } from 'node:v8';
import { attempt } from '../../../shared/attempt.ts';
import type { Store } from '../store.ts';

/** What the user's last naming of each voice has changed, for as long as the voice has that name. */
export class SpeakerNamings {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Null also for what only a later version can read. */
  get(noteId: number, speakerId: string): unknown {
    const done = this.#store.sql<Uint8Array>(
      'SELECT done FROM speaker_namings WHERE note_id = ? AND speaker_id = ?',
    );
    const stored = done.pluck().get(noteId, speakerId);
    return stored ? attempt(() => deserialize(stored), null) : null;
  }

  set(noteId: number, speakerId: string, done: object): void {
    const write = this.#store.sql(`
      INSERT OR REPLACE INTO speaker_namings (note_id, speaker_id, done)
      SELECT note_id, speaker_id, ? FROM speaker_mappings WHERE note_id = ? AND speaker_id = ?`);
    write.run(serialize(done), noteId, speakerId);
  }

  delete(noteId: number, speakerId: string): void {
    this.#store
      .sql('DELETE FROM speaker_namings WHERE note_id = ? AND speaker_id = ?')
      .run(noteId, speakerId);
  }
}
