import { randomUUID } from 'node:crypto';
import type { NoteText } from '../../../shared/bridge/noteRecords.ts';
import { type Fields, fieldsOf, listOf, parseJson, textOf } from '../../../shared/looseJson.ts';
import { isAppOwnedTitle, placeholderTitles } from '../../../shared/notes/autoNoteTitle.ts';
import { translate } from '../../core/i18nMain.ts';
import { missedTexts, NOTE_TEXTS } from '../../storage/notes/missedTexts.ts';
import { columnsOf } from '../noteFields.ts';
import { PERSONAL, TOMBSTONE_HASH } from '../syncPayload.ts';
import { clearedTexts } from './clearedTexts.ts';
import { commonId } from './commonId.ts';
import type { FolderWrites } from './folderWrites.ts';
import type { StoreGround } from './pulledRecord.ts';
import { replaceSpeakers } from './replaceSpeakers.ts';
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

const earlierOf = ({ transcript_meta }: Pick<NoteRow, 'transcript_meta'>) =>
  fieldsOf(parseJson(transcript_meta ?? '')).earlierOf;
const isCopy = (note: NoteRow): boolean => earlierOf(note) !== undefined;
/** Of a copy: its title is one that somebody has lost. */
const keepsTitle = (copy: Pick<NoteRow, 'transcript_meta'>): boolean =>
  listOf(fieldsOf(earlierOf(copy)).texts).includes('title');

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
      ...columnsOf(loser),
      updated_at: note.updated_at,
      folder_id: this.#folderIn(space, note, loser, effects),
    };
    const next = columnsOf(winner);
    const missed = missedTexts(version, next);
    // A copy is named in the language of whoever made it. Earlier versions didn't note that name
    const isNamedSo = isCopy(note) && !version.auto_title;
    const isOwnTitle = !isNamedSo && !isAppOwnedTitle(version, placeholderTitles(translate));
    const isTitleMissed = next.title !== version.title && (isOwnTitle || keepsTitle(version));
    const names = texts.filter((text) => (text === 'title' ? isTitleMissed : missed.includes(text)));
    if (names.length === 0) return;
    const copyId = database.notes.kept.keep(version, names, ACT, next);
    // An earlier copy that grew would reach nobody, had somebody deleted it for good
    database
      .sql(`
        UPDATE notes SET client_note_id = ? WHERE id = ? AND EXISTS
          (SELECT 1 FROM sync_records WHERE kind = 'note' AND local_id = client_note_id AND body_hash = ?)`)
      .run(randomUUID(), copyId, TOMBSTONE_HASH);
    if (names.includes('transcript')) replaceSpeakers(database, copyId, loser, effects);
    // A copy that has grown may meet an older version of itself
    this.#ground.records.markEditedNow(copyId);
    if (!effects.notes.has(copyId)) effects.notes.set(copyId, 'absent');
    if (isOwn || space === PERSONAL) effects.overruled.push({ title: note.title, keptId: copyId });
  }

  /**
   * A teammate has emptied a page, perhaps by a slip, or has written on without what was added here. All who see it keep the
   * same copy, but where the program that did it has left one.
   */
  keepCleared(note: NoteRow, payload: Fields, effects: SyncEffects): void {
    const { database, rows, formerTexts, unknown } = this.#ground;
    const next = columnsOf(payload);
    const missed = missedTexts(note, next);
    const isUnseen = unknown.isOfOtherBranch({ kind: 'note', local_id: note.client_note_id, payload });
    const suspect = [...clearedTexts(note, next), ...formerTexts.unseenOwn(note, next)];
    const texts = missed.filter((text) => isUnseen || suspect.includes(text));
    if (texts.length === 0 || (isCopy(note) && !isUnseen)) return;
    const stableId = commonId('cleared', note.client_note_id, ...texts.map((text) => note[text] ?? ''));
    const isKept = database.sql(
      `SELECT 1 FROM notes WHERE deleted_at IS NOT NULL AND id <> @id AND ${texts.map((text) => `${text} = @${text}`).join(' AND ')}`,
    );
    if (rows.findNote(stableId) || isKept.get(note)) return;
    const keptId = database.notes.kept.keep(note, texts, undefined, next);
    database.sql('UPDATE notes SET client_note_id = ? WHERE id = ?').run(stableId, keptId);
    effects.notes.set(keptId, 'absent');
    if (formerTexts.wasOwn(note.client_note_id, rows.noteFields(note)))
      effects.overruled.push({ title: note.title, keptId });
  }

  #folderIn(space: string, note: NoteRow, loser: Fields, effects: SyncEffects): number | null {
    if (this.#ground.rows.spaceOfNote(note) === space) return note.folder_id;
    if (space === PERSONAL) return this.#folders.defaultFolderFor(note.note_type);
    const [reference, name] = [textOf(loser.folderId), textOf(loser.folderName)];
    return this.#folders.folderOfSpace(space, reference, name, effects).id;
  }
}
