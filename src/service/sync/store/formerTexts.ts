import type { Fields } from '../../../shared/looseJson.ts';
import type { Store } from '../../storage/store.ts';
import { contentHash, PERSONAL } from '../syncPayload.ts';
import type { RecordKey } from './syncRecords.ts';

/** Within a day people take back what they have typed, or tick a box and clear it again. */
const RECENT_MS = 86_400_000;
/** Of one note. */
const MOST_KEPT = 1000;

const hashOf = ({ content, enhancedContent, transcript }: Fields): string =>
  contentHash({ content, enhancedContent, transcript });

/** Of each text by itself: what loses a conflict is kept without the others. */
const ownMarksOf = ({ content, enhancedContent, transcript }: Fields): string[] =>
  [content, enhancedContent, transcript].filter(Boolean).map((text) => `own ${contentHash({ text })}`);

/**
 * Which texts each note has had here. Nothing in a record names the one before it, so a cloud can give a new device last
 * month's text, and let it replace what was written since.
 */
export class FormerTexts {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** The note has this text now, here and in the cloud. `isOwn`: it was written on this device. */
  remember(
    { kind, space, local_id }: RecordKey,
    payload: Fields | null,
    { isOwn }: { isOwn: boolean },
  ): void {
    if (kind !== 'note' || !payload || !('content' in payload)) return;
    this.#note(local_id, [hashOf(payload), ...(isOwn && space !== PERSONAL ? ownMarksOf(payload) : [])]);
  }

  wasOwn(stableId: string, payload: Fields): boolean {
    const noted = this.#store.sql(
      'SELECT 1 FROM sync_texts JOIN notes ON id = note_id WHERE client_note_id = ? AND hash = ?',
    );
    return ownMarksOf(payload).some((mark) => noted.get(stableId, mark) !== undefined);
  }

  /** Whether a newer text took the place of this one some time ago. */
  wasReplaced(stableId: string, payload: Fields): boolean {
    const had = this.#store.sql(`
      SELECT 1 FROM sync_texts JOIN notes ON id = note_id WHERE client_note_id = ? AND hash = ? AND had_at < ?`);
    return had.get(stableId, hashOf(payload), Date.now() - RECENT_MS) !== undefined;
  }

  #note(stableId: string, hashes: readonly string[]): void {
    const noteId = this.#store
      .sql<number>('SELECT id FROM notes WHERE client_note_id = ?')
      .pluck()
      .get(stableId);
    if (noteId === undefined) return;
    const put = this.#store.sql(`
      INSERT INTO sync_texts (note_id, hash, had_at) VALUES (@noteId, @hash, @now)
      ON CONFLICT DO UPDATE SET had_at = excluded.had_at`);
    for (const hash of hashes) put.run({ noteId, hash, now: Date.now() });
    this.#store
      .sql(`
        DELETE FROM sync_texts WHERE note_id = @noteId AND had_at <
          (SELECT had_at FROM sync_texts WHERE note_id = @noteId ORDER BY had_at DESC LIMIT 1 OFFSET ${MOST_KEPT})`)
      .run({ noteId });
  }
}
