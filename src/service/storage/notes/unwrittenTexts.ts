import { join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { NewNote, NoteItem, NoteWriteOptions } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import { isRecord, listOf } from '../../../shared/looseJson.ts';
import { storageTroubleOf } from '../../../shared/storage/storageTrouble.ts';
import type { FileOwners } from '../files/noteFileOwners.ts';
import { ReservedFile } from '../files/reservedFile.ts';
import type { SetAside } from '../files/setAsideChannels.ts';
import type { NoteChanges } from './notes.ts';

export const UNWRITTEN_TEXTS_FILE = 'unwritten-notes.json';
const TYPED = ['title', 'content', 'enhanced_content'] as const;

type Texts = Pick<NoteChanges, (typeof TYPED)[number]>;
type Place = Pick<NewNote, 'folderId' | 'spaceId'>;

/** With its place where the database has never held the note. */
interface Unwritten extends Texts {
  place?: Place;
}

interface NoteWriters {
  updateNote(noteId: number, texts: Texts, options?: NoteWriteOptions): unknown;
  writeNewNote(note: NewNote): unknown;
}

interface UnwrittenTextsNeeds {
  userData: string;
  owners: FileOwners;
  logger: Logger;
}

/** A window sends what it holds every three seconds until it is stored. */
const WINDOWS_ARE_SILENT_MS = 10_000;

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
  readonly #texts = new Map<string, Unwritten>();
  #writers: NoteWriters | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor({ userData, owners, logger }: UnwrittenTextsNeeds) {
    this.folder = userData;
    this.#file = new ReservedFile(join(userData, UNWRITTEN_TEXTS_FILE), logger);
    this.#owners = owners;
  }

  /**
   * Runs the `update` of a note with its `changes`, and keeps their texts where it fails. It is told which of the note's
   * texts windows have, and the database does not.
   */
  guard<Answer>(noteId: number, changes: NoteChanges, update: (kept: Texts) => Answer): Answer {
    const owner = this.#owners.nameOf(noteId) ?? String(noteId);
    const kept = this.#texts.get(owner);
    try {
      const answer = update(kept ?? {});
      if (kept)
        this.#keep(
          owner,
          typedIn(kept, (field) => changes[field] === undefined),
        );
      return answer;
    } catch (failure) {
      this.#keep(owner, { ...kept, ...typedIn(changes, () => true) });
      this.#storeLater(failure);
      throw failure;
    }
  }

  /** The same for a note that the database has never held. */
  guardNew<Answer>(note: NewNote, write: () => Answer): Answer {
    const { identity, title, content, folderId, spaceId } = note;
    try {
      const answer = write();
      if (this.#texts.has(identity)) this.#keep(identity, {});
      return answer;
    } catch (failure) {
      if (storageTroubleOf(failure)) this.#keep(identity, { title, content, place: { folderId, spaceId } });
      this.#storeLater(failure);
      throw failure;
    }
  }

  /** To be called before any window could show, and save, the older texts. */
  restore(writers: NoteWriters): void {
    this.#writers = writers;
    for (const entry of this.#file.read()) {
      const [owner, texts] = listOf(entry);
      // Earlier versions wrote the note's number
      if ((typeof owner === 'string' || typeof owner === 'number') && isRecord(texts))
        this.#texts.set(String(owner), texts);
    }
    this.#store();
  }

  countOthers(): number {
    const others = [...this.#texts].filter(
      ([owner, { place }]) => !place && this.#owners.ownerOf(owner) === undefined,
    );
    return others.length;
  }

  /** The note as the user left it. */
  complete(note: NoteItem | null): NoteItem | null {
    const owner = note && this.#texts.size > 0 ? this.#owners.nameOf(note.id) : null;
    const texts = owner && typedIn(this.#texts.get(owner) ?? {}, () => true);
    return note && texts ? { ...note, ...(texts as Partial<NoteItem>) } : note;
  }

  async reserve(): Promise<void> {
    if (!(await this.#file.isReserved())) this.#write();
  }

  #store(options?: NoteWriteOptions): void {
    for (const owner of [...this.#texts.keys()]) attempt(() => this.#storeTexts(owner, options), undefined);
  }

  /** For what no window holds any more. */
  #storeLater(failure: unknown): void {
    if (!storageTroubleOf(failure)) return;
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => this.#store({ origin: 'typing' }), WINDOWS_ARE_SILENT_MS).unref();
  }

  #storeTexts(owner: string, options?: NoteWriteOptions): void {
    const { place, ...texts } = this.#texts.get(owner) ?? {};
    const noteId = this.#owners.ownerOf(owner);
    if (noteId) {
      try {
        this.guard(noteId, texts, () => this.#writers?.updateNote(noteId, texts, options));
      } finally {
        // Under its new name by now, if it was not stored
        if (owner === String(noteId)) this.#keep(owner, {});
      }
    } else if (noteId === null) {
      this.#keep(owner, {});
    } else if (place) {
      const note = { identity: owner, title: texts.title ?? '', content: texts.content ?? '', ...place };
      this.guardNew(note, () => this.#writers?.writeNewNote(note));
    }
  }

  #keep(owner: string, texts: Unwritten): void {
    if (Object.keys(texts).length > 0) this.#texts.set(owner, texts);
    else this.#texts.delete(owner);
    this.#write();
  }

  #write(): void {
    this.#file.write([...this.#texts]);
  }
}
