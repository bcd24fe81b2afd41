import type { NoteText } from '../../../shared/bridge/noteRecords.ts';
import { type Fields, textOf } from '../../../shared/looseJson.ts';
import { isAppOwnedTitle, placeholderTitles } from '../../../shared/notes/autoNoteTitle.ts';
import { translate } from '../../core/i18nMain.ts';
import { missedTexts, NOTE_TEXTS } from '../../storage/notes/missedTexts.ts';
import { PERSONAL } from '../syncPayload.ts';
import type { FolderWrites } from './folderWrites.ts';
import { replaceSpeakers, textColumnsOf } from './noteColumns.ts';
import type { StoreGround } from './pulledRecord.ts';
import type { SyncEffects } from './syncEffects.ts';
import type { NoteRow } from './syncedRows.ts';

/** One conflict after the other leaves one copy, as long as the text in it only grows. */
const ACT = 'sync';

interface Conflict {
  note: NoteRow;
  /** Both as payloads. */
  loser: Fields;
  winner: Fields;
  /** Where the loser was written. */
  space: string;
  /** On this device. */
  isOwn?: boolean;
  /** What the two disagree about. */
  texts?: readonly NoteText[];
}

/** Keeps what loses a conflict where every replaced text lies. */
export class OverruledTexts {
  readonly #ground: StoreGround;
  readonly #folders: FolderWrites;

  constructor(ground: StoreGround, folders: FolderWrites) {
    this.#ground = ground;
    this.#folders = folders;
  }

  /** What was written for a team its writer finds again there, whoever's device has met the conflict. */
  keep({ note, loser, winner, space, isOwn, texts = NOTE_TEXTS }: Conflict, effects: SyncEffects): void {
    const { database } = this.#ground;
    const version = {
      ...note,
      ...textColumnsOf(loser),
      folder_id: this.#folderIn(space, note, loser, effects),
    };
    const next = textColumnsOf(winner);
    const missed = missedTexts(version, next);
    const isTitleMissed =
      next.title !== version.title && !isAppOwnedTitle(version, placeholderTitles(translate));
    const names = texts.filter((text) => (text === 'title' ? isTitleMissed : missed.includes(text)));
    if (names.length === 0) return;
    const copyId = database.notes.kept.keep(version, names, ACT);
    if (names.includes('transcript')) replaceSpeakers(database, copyId, loser, effects);
    if (!effects.notes.has(copyId)) effects.notes.set(copyId, 'absent');
    if (isOwn || space === PERSONAL) effects.overruled.push({ title: note.title, keptId: copyId });
  }

  #folderIn(space: string, note: NoteRow, loser: Fields, effects: SyncEffects): number | null {
    if (this.#ground.rows.spaceOfNote(note) === space) return note.folder_id;
    if (space === PERSONAL) return this.#folders.defaultFolderFor(note.note_type);
    const [reference, name] = [textOf(loser.folderId), textOf(loser.folderName)];
    return this.#folders.folderOfSpace(space, reference, name, effects).id;
  }
}
