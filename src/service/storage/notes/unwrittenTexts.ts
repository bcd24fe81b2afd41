import { closeSync, constants, ftruncateSync, openSync, readFileSync, writeSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isRecord, listOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { FileOwners } from '../files/noteFileOwners.ts';
import type { SetAside } from '../files/setAsideChannels.ts';
import type { NoteChanges } from './notes.ts';

export const UNWRITTEN_TEXTS_FILE = 'unwritten-notes.json';
/** Taken from the disk in good time: a full one has nothing left to give. */
const RESERVED_BYTES = 1 << 20;
const TYPED = ['title', 'content', 'enhanced_content'] as const;

type Texts = Pick<NoteChanges, (typeof TYPED)[number]>;

interface UnwrittenTextsNeeds {
  userData: string;
  owners: FileOwners;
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
 * The window sends it until it is stored. Should the application end before, its next start stores it. What belongs to a
 * note of another database waits for that one: the user may have to put a backup in the place of a damaged file.
 */
export class UnwrittenTexts implements SetAside {
  readonly #path: string;
  readonly #owners: FileOwners;
  readonly #logger: Logger;
  readonly #texts = new Map<string, Texts>();

  constructor({ userData, owners, logger }: UnwrittenTextsNeeds) {
    this.#path = join(userData, UNWRITTEN_TEXTS_FILE);
    this.#owners = owners;
    this.#logger = logger;
  }

  /** Runs the `update` of a note with its `changes`, and keeps their texts where it fails. */
  guard<Answer>(noteId: number, changes: NoteChanges, update: () => Answer): Answer {
    const owner = this.#owners.nameOf(noteId) ?? String(noteId);
    const kept = this.#texts.get(owner);
    try {
      const answer = update();
      if (kept)
        this.#keep(
          owner,
          typedIn(kept, (field) => changes[field] === undefined),
        );
      return answer;
    } catch (failure) {
      this.#keep(owner, { ...kept, ...typedIn(changes, () => true) });
      throw failure;
    }
  }

  /** To be called before any window could show, and save, the older texts. */
  restore(update: (noteId: number, texts: Texts) => unknown): void {
    const left = parseJson(attempt(() => readFileSync(this.#path, 'utf8'), '').trimEnd());
    for (const entry of listOf(left)) {
      const [owner, texts] = listOf(entry);
      // Earlier versions wrote the note's number
      if ((typeof owner === 'string' || typeof owner === 'number') && isRecord(texts))
        this.#texts.set(String(owner), texts);
    }
    for (const [owner, texts] of [...this.#texts]) {
      const noteId = this.#owners.ownerOf(owner);
      if (noteId === undefined) continue;
      if (noteId) attempt(() => this.guard(noteId, texts, () => update(noteId, texts)), undefined);
      // Under its new name by now, if it was not stored
      if (!noteId || owner === String(noteId)) this.#keep(owner, {});
    }
  }

  get folder(): string {
    return dirname(this.#path);
  }

  countOthers(): number {
    return [...this.#texts.keys()].filter((owner) => this.#owners.ownerOf(owner) === undefined).length;
  }

  async reserve(): Promise<void> {
    const { size } = await stat(this.#path).catch(() => ({ size: 0 }));
    if (size < RESERVED_BYTES) this.#write();
  }

  #keep(owner: string, texts: Texts): void {
    if (Object.keys(texts).length > 0) this.#texts.set(owner, texts);
    else this.#texts.delete(owner);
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
