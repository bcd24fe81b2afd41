import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isRecord, listOf } from '../../../shared/looseJson.ts';
import type { FileOwners } from '../files/noteFileOwners.ts';
import { ReservedFile } from '../files/reservedFile.ts';
import type { SetAside } from '../files/setAsideChannels.ts';
import type { NoteChanges } from './notes.ts';

export const UNWRITTEN_TEXTS_FILE = 'unwritten-notes.json';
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
  readonly folder: string;
  readonly #file: ReservedFile;
  readonly #owners: FileOwners;
  readonly #texts = new Map<string, Texts>();

  constructor({ userData, owners, logger }: UnwrittenTextsNeeds) {
    this.folder = userData;
    this.#file = new ReservedFile(join(userData, UNWRITTEN_TEXTS_FILE), logger);
    this.#owners = owners;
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
    for (const entry of this.#file.read()) {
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

  countOthers(): number {
    return [...this.#texts.keys()].filter((owner) => this.#owners.ownerOf(owner) === undefined).length;
  }

  async reserve(): Promise<void> {
    if (!(await this.#file.isReserved())) this.#write();
  }

  #keep(owner: string, texts: Texts): void {
    if (Object.keys(texts).length > 0) this.#texts.set(owner, texts);
    else this.#texts.delete(owner);
    this.#write();
  }

  #write(): void {
    this.#file.write([...this.#texts]);
  }
}
