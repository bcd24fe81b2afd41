import { closeSync, constants, ftruncateSync, openSync, readFileSync, writeSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isRecord, listOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { NoteChanges } from './notes.ts';

export const UNWRITTEN_TEXTS_FILE = 'unwritten-notes.json';
/** Taken from the disk in good time: a full one has nothing left to give. */
const RESERVED_BYTES = 1 << 20;
const TYPED = ['title', 'content', 'enhanced_content'] as const;

type Texts = Pick<NoteChanges, (typeof TYPED)[number]>;

interface UnwrittenTextsNeeds {
  userData: string;
  logger: Logger;
}

const typedIn = (changes: NoteChanges, isWanted: (field: (typeof TYPED)[number]) => boolean): Texts =>
  Object.fromEntries(
    TYPED.filter((field) => changes[field] !== undefined && isWanted(field)).map((field) => [
      field,
      changes[field],
    ]),
  );

/**
 * What was typed into notes while the database took nothing, as on a full disk or while another program holds the file.
 * The window sends it until it is stored. Should the application end before, its next start stores it.
 */
export class UnwrittenTexts {
  readonly #path: string;
  readonly #logger: Logger;
  readonly #texts = new Map<number, Texts>();

  constructor({ userData, logger }: UnwrittenTextsNeeds) {
    this.#path = join(userData, UNWRITTEN_TEXTS_FILE);
    this.#logger = logger;
  }

  /** Runs the `update` of a note with its `changes`, and keeps their texts where it fails. */
  guard<Answer>(noteId: number, changes: NoteChanges, update: () => Answer): Answer {
    const kept = this.#texts.get(noteId);
    try {
      const answer = update();
      if (kept)
        this.#keep(
          noteId,
          typedIn(kept, (field) => changes[field] === undefined),
        );
      return answer;
    } catch (failure) {
      this.#keep(noteId, { ...kept, ...typedIn(changes, () => true) });
      throw failure;
    }
  }

  /** To be called before any window could show, and save, the older texts. */
  restore(update: (noteId: number, texts: Texts) => unknown): void {
    const left = parseJson(attempt(() => readFileSync(this.#path, 'utf8'), '').trimEnd());
    for (const entry of listOf(left)) {
      const [noteId, texts] = listOf(entry);
      if (typeof noteId === 'number' && isRecord(texts)) this.#texts.set(noteId, texts);
    }
    for (const [noteId, texts] of [...this.#texts])
      attempt(() => this.guard(noteId, texts, () => update(noteId, texts)), undefined);
  }

  async reserve(): Promise<void> {
    const { size } = await stat(this.#path).catch(() => ({ size: 0 }));
    if (size < RESERVED_BYTES) this.#write();
  }

  #keep(noteId: number, texts: Texts): void {
    if (Object.keys(texts).length > 0) this.#texts.set(noteId, texts);
    else this.#texts.delete(noteId);
    this.#write();
  }

  /** In place, as a new file would need new room. */
  #write(): void {
    const text = Buffer.from(this.#texts.size > 0 ? JSON.stringify([...this.#texts]) : '');
    const blanks = Buffer.alloc(Math.max(RESERVED_BYTES - text.length, 0), ' ');
    try {
      const file = openSync(this.#path, constants.O_WRONLY | constants.O_CREAT, 0o600);
      try {
        ftruncateSync(file, writeSync(file, Buffer.concat([text, blanks])));
      } finally {
        closeSync(file);
      }
    } catch (error) {
      this.#logger.warn('Typed texts could not be kept', { error: messageOf(error) }, 'notes');
    }
  }
}
