import type { NoteItem, NoteText } from '../../../shared/bridge/noteRecords.ts';
import type { Fields } from '../../../shared/looseJson.ts';
import { BODY_TEXTS, type NoteTexts } from '../../storage/notes/missedTexts.ts';
import type { Store } from '../../storage/store.ts';
import { contentHash, PERSONAL } from '../syncPayload.ts';
import type { RecordKey } from './syncRecords.ts';

/** Within a day people take back what they have typed, or tick a box and clear it again. */
const RECENT_MS = 86_400_000;
/** Of one note. */
const MOST_KEPT = 1000;

const hashOf = ({ content, enhancedContent, transcript }: Fields): string =>
  contentHash({ content, enhancedContent, transcript });

/** `own` was written on this device, `had` stood here. */
type TextFact = 'own' | 'had';

const markOf = (fact: TextFact, text: unknown): string => `${fact} ${contentHash({ text })}`;

/** Of each text by itself: what loses a conflict is kept without the others. Many notes bear the same title. */
const marksOf = (fact: TextFact, { title, content, enhancedContent, transcript }: Fields): string[] =>
  [fact === 'had' && title, content, enhancedContent, transcript]
    .filter(Boolean)
    .map((text) => markOf(fact, text));

/**
 * Which texts each note has had here. Nothing in a record names the one before it, so a cloud can give a new device last
 * month's text, and let it replace what was written since.
 */
export class FormerTexts {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** The note has this text now, here and in the cloud, and a team has it where it lies in one's space. */
  remember(
    { kind, space, local_id }: RecordKey,
    payload: Fields | null,
    { isOwn }: { isOwn: boolean },
  ): void {
    if (kind !== 'note' || !payload || !('content' in payload)) return;
    const shared = [...marksOf('had', payload), ...(isOwn ? marksOf('own', payload) : [])];
    this.#note(local_id, [hashOf(payload), ...(space === PERSONAL ? [] : shared)]);
  }

  wasOwn(stableId: string, payload: Fields): boolean {
    return marksOf('own', payload).some((mark) => this.#isNoted(stableId, mark));
  }

  forgetShared(noteId: number): void {
    this.#store.sql("DELETE FROM sync_texts WHERE note_id = ? AND hash LIKE 'had %'").run(noteId);
  }

  /** Whether a team has had all of these texts. */
  wereShared(stableId: string, payload: Fields): boolean {
    return marksOf('had', payload).every((mark) => this.#isNoted(stableId, mark));
  }

  /**
   * Which words of this device a version replaces whose author has never seen them. As no version names the one that it was
   * written over, any text that goes back to what stood there before tells so.
   */
  unseenOwn(note: NoteItem, next: NoteTexts): NoteText[] {
    const isNoted = (fact: TextFact, text: unknown) => this.#isNoted(note.client_note_id, markOf(fact, text));
    const replaced = BODY_TEXTS.filter((text) => note[text] && note[text] !== next[text]);
    const goesBack = replaced.some((text) => !next[text] || isNoted('had', next[text]));
    return goesBack ? replaced.filter((text) => isNoted('own', note[text])) : [];
  }

  /** Whether a newer text took the place of this one some time ago. */
  wasReplaced(stableId: string, payload: Fields): boolean {
    const had = this.#store.sql(`
      SELECT 1 FROM sync_texts JOIN notes ON id = note_id WHERE client_note_id = ? AND hash = ? AND had_at < ?`);
    return had.get(stableId, hashOf(payload), Date.now() - RECENT_MS) !== undefined;
  }

  #isNoted(stableId: string, mark: string): boolean {
    const noted = this.#store.sql(
      'SELECT 1 FROM sync_texts JOIN notes ON id = note_id WHERE client_note_id = ? AND hash = ?',
    );
    return noted.get(stableId, mark) !== undefined;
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
