import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { singleFlight } from '../../../shared/async/singleFlight.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { Notes } from '../notes/notes.ts';
import type { NoteVectors } from './noteVectors.ts';
import type { UnreadNotes } from './unreadNotes.ts';

interface VectorUpkeepNeeds {
  database: { notes: Notes; unreadNotes: UnreadNotes };
  vectors: NoteVectors;
  logger: Logger;
  restMs?: number;
}

/** Who writes saves every second or two, and each reading takes the processor. */
const REST_MS = 30_000;
/** A quit loses no more than the reading of these. */
const BATCH = 10;
/** A search goes on without the newest words then. */
const LONGEST_WAIT_MS = 3000;

/** Has the index of meanings read the notes that changed, once they have rested. */
export class VectorUpkeep {
  readonly #needs: VectorUpkeepNeeds;
  readonly #restMs: number;
  readonly #batches = new SerialQueue();
  readonly #read = singleFlight(() => this.#readRested());
  #timer: NodeJS.Timeout | undefined;
  #isOver = false;

  constructor(needs: VectorUpkeepNeeds) {
    this.#needs = needs;
    this.#restMs = needs.restMs ?? REST_MS;
  }

  /** Also for the start, which finds what the last quit has left. */
  expectChanges(): void {
    if (this.#isOver) return;
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.#read();
    }, this.#restMs).unref();
  }

  /** For a search, which is to find what stands in the notes now. */
  async catchUp(): Promise<void> {
    if (this.#isOver || this.#needs.database.unreadNotes.isEmpty()) return;
    await answerWithin(this.#readBatch(0), LONGEST_WAIT_MS, undefined).catch(this.#tell);
  }

  stop(): void {
    this.#isOver = true;
    clearTimeout(this.#timer);
  }

  async #readRested(): Promise<void> {
    const { database, vectors } = this.#needs;
    try {
      while (!this.#isOver && (await this.#readBatch(this.#restMs)));
      if (!this.#isOver && vectors.isReady() && !database.unreadNotes.isEmpty()) this.expectChanges();
    } catch (failure) {
      this.#tell(failure);
    }
  }

  /** The next change, or the next start, tries again. */
  readonly #tell = (failure: unknown) =>
    this.#needs.logger.debug('Vector index failed', { error: messageOf(failure) }, 'notes');

  /** Answers whether there may be more. */
  #readBatch(restMs: number): Promise<boolean> {
    return this.#batches.run(() => this.#readNotes(restMs));
  }

  async #readNotes(restMs: number): Promise<boolean> {
    const { database, vectors } = this.#needs;
    if (this.#isOver || !vectors.isReady()) return false;
    const unread = database.unreadNotes.rested(restMs / 1000, BATCH);
    const notes = unread.flatMap(({ note_id }) => database.notes.getNote(note_id) ?? []);
    const live = notes.filter(({ deleted_at }) => deleted_at === null);
    const liveIds = new Set(live.map(({ id }) => id));
    const { failed } = await vectors.reindexAll(live);
    if (failed > 0) throw new Error('Notes could not be read');
    for (const { note_id } of unread)
      if (!liveIds.has(note_id) && !(await vectors.deleteNote(note_id)))
        throw new Error('A note could not be forgotten');
    if (!this.#isOver) database.unreadNotes.markRead(unread);
    return unread.length === BATCH;
  }
}
