import { delay } from '../../../shared/async/delay.ts';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import { readNumberedLetters } from '../../../shared/notes/numberedLetters.ts';
import { buildParticipants } from '../../../shared/transcripts/buildParticipants.ts';
import { isUnspaced } from '../../../shared/unspaced.ts';
import type { Store } from '../store.ts';
import { spokenText } from './foundPlace.ts';
import { indexedWords } from './noteSearchQuery.ts';

/** A search may read so long first. Mostly nothing is left by then. */
const LONGEST_WAIT_MS = 100;
const SOON_MS = 2000;
const STEP = 20;
const MERGED_PAGES = 100;
const CHECKED_WORDS = 500;
const TURN_MS = 15;
/** Shorter ones are inside no other. */
const SHORTEST_WHOLE = 4;
const LONGEST_WORD = 60;

interface NoteTexts {
  id: number;
  title: string;
  content: string;
  enhanced_content: string | null;
  transcript: string | null;
  participants: string | null;
}

/** Brings the indexes of words up to what stands in the notes and dictations. */
export class WordIndex {
  readonly #store: Store;
  readonly #readAll = singleFlight(() => this.catchUpInTurns());
  #timer: NodeJS.Timeout | undefined;
  #deletedTexts = 0;

  constructor(store: Store) {
    this.#store = store;
  }

  /** For a search. After an import or an update of the application the newest texts are read, and the others later. */
  catchUp(): void {
    this.#read(LONGEST_WAIT_MS);
    if (this.#holdsDeleted()) this.expectChanges();
  }

  /** Has what changed read in a moment, once for many changes. */
  expectChanges(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.#readAll();
    }, SOON_MS).unref();
  }

  /** Reads all that is left, while others have their turns. */
  async catchUpInTurns(): Promise<void> {
    try {
      do await delay(TURN_MS);
      while (this.#store.db && this.#read(TURN_MS));
      while (this.#store.db && this.#holdsDeleted()) await this.#forgetDeleted();
    } catch {
      // The log has it, and each search reads on
    }
  }

  /** An index keeps the words of a deleted text until it is merged: whoever reads the file would find them. */
  async #forgetDeleted(): Promise<void> {
    const known = this.#deletedTexts;
    for (const index of ['notes_fts', 'transcriptions_fts']) {
      const merge = `INSERT INTO ${index} (${index}, rank) VALUES ('merge', ?)`;
      // The first number has all parts merged, the others go on with it
      for (let pages = -MERGED_PAGES; this.#changesOf(merge, pages) > 1; pages = MERGED_PAGES)
        await delay(TURN_MS);
    }
    for (let last: string | undefined = ''; last !== undefined; await delay(TURN_MS))
      last = this.#checkWords(last);
    if (known === this.#deletedTexts)
      this.#store.sql("DELETE FROM traces_of_deleted WHERE place = 'word index'").run();
  }

  /** Stands in the database, so that a quit or a crash only puts it off. */
  #holdsDeleted(): boolean {
    return !!this.#store.sql("SELECT 1 FROM traces_of_deleted WHERE place = 'word index'").get();
  }

  #noteDeleted(): void {
    this.#deletedTexts++;
    this.#store.sql("INSERT OR IGNORE INTO traces_of_deleted (place) VALUES ('word index')").run();
  }

  #changesOf(statement: string, value: number): number {
    const changes = this.#store.sql<number>('SELECT total_changes()').pluck();
    const before = Number(changes.get());
    this.#store.sql(statement).run(value);
    return Number(changes.get()) - before;
  }

  /** Deletes those of the next words that no text has. Answers the last of them. */
  #checkWords(after: string): string | undefined {
    const words = this.#store
      .sql<string>('SELECT word FROM indexed_words WHERE word > ? ORDER BY word LIMIT ?')
      .pluck()
      .all(after, CHECKED_WORDS);
    const unused = `
      DELETE FROM indexed_words WHERE word > ? AND word <= ?
        AND word NOT IN (SELECT term FROM notes_words WHERE term > ? AND term <= ?)
        AND word NOT IN (SELECT term FROM transcriptions_words WHERE term > ? AND term <= ?)`;
    const last = words.at(-1);
    if (last !== undefined) this.#store.sql(unused).run(after, last, after, last, after, last);
    return last;
  }

  /** Answers whether something is left. */
  #read(longestMs: number): boolean {
    const end = performance.now() + longestMs;
    const waiting = this.#store.sql<{ of_table: string; id: number }>(
      'SELECT * FROM unindexed_texts ORDER BY of_table, id DESC LIMIT ?',
    );
    if (!waiting.get(1)) return false;
    return this.#store.operation('Error indexing texts', () => {
      for (;;) {
        const texts = waiting.all(STEP);
        if (texts.length === 0) return false;
        for (const { of_table, id } of texts) {
          if (of_table === 'notes') this.#indexNote(id);
          else this.#indexDictation(id);
          this.#store.sql('DELETE FROM unindexed_texts WHERE of_table = ? AND id = ?').run(of_table, id);
          if (performance.now() > end) return true;
        }
      }
    });
  }

  #indexNote(id: number): void {
    const note = this.#store
      .sql<NoteTexts>(
        'SELECT id, title, content, enhanced_content, transcript, participants FROM notes WHERE id = ?',
      )
      .get(id);
    this.#store.sql('DELETE FROM notes_fts WHERE rowid = ?').run(id);
    if (!note) {
      this.#noteDeleted();
      return;
    }
    const others = buildParticipants(note.participants).filter(({ self }) => !self);
    const people = others.flatMap(({ name, email }) => [name ?? '', email ?? '']);
    const spoken = spokenText(note.transcript, ({ speakerName }) => speakerName);
    this.#store
      .sql(
        'INSERT INTO notes_fts (rowid, title, content, enhanced_content, transcript) VALUES (?, ?, ?, ?, ?)',
      )
      .run(
        id,
        this.#words(note.title),
        this.#words(readNumberedLetters(note.content)),
        this.#words(readNumberedLetters(note.enhanced_content ?? '')),
        this.#words([spoken, ...people].join('\n')),
      );
  }

  #indexDictation(id: number): void {
    const text = this.#store.sql<string>('SELECT text FROM transcriptions WHERE id = ?').pluck().get(id);
    this.#store.sql('DELETE FROM transcriptions_fts WHERE rowid = ?').run(id);
    if (text === undefined) this.#noteDeleted();
    if (!text) return;
    this.#store.sql('INSERT INTO transcriptions_fts (rowid, text) VALUES (?, ?)').run(id, this.#words(text));
  }

  /** Keeps the words, too, so that a part of one leads to all that hold it. */
  #words(text: string | null): string {
    const words = [...indexedWords(text ?? '')].filter(({ length }) => length <= LONGEST_WORD);
    const whole = words.filter((word) => word.length >= SHORTEST_WHOLE && !isUnspaced(word));
    if (whole.length > 0)
      this.#store
        .sql('INSERT OR IGNORE INTO indexed_words (word) SELECT value FROM json_each(?)')
        .run(JSON.stringify(whole));
    return words.join(' ');
  }
}
