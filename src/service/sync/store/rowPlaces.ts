import { type Fields, isRecord, textOf } from '../../../shared/looseJson.ts';
import type { Store } from '../../storage/store.ts';
import { isWhole, PERSONAL, TOMBSTONE_HASH } from '../syncPayload.ts';
import type { PulledRecord } from './pulledRecord.ts';
import { type NoteRow, type SyncedRows, spaceOf } from './syncedRows.ts';
import type { RecordKey, SyncRecord, SyncRecords } from './syncRecords.ts';
import type { Versions } from './versions.ts';

interface PlacesGround {
  database: Store;
  records: SyncRecords;
  rows: SyncedRows;
  versions: Versions;
}

/** Whoever has made it. */
export const lastChangeOf = (record: SyncRecord | null): number =>
  Math.max(record?.updated_at ?? 0, record?.changed_at ?? 0);

/** Where rows lie on this device, and whether a version that comes from a space may speak of them. `movedNotes.test.ts` has the cases. */
export class RowPlaces {
  readonly #ground: PlacesGround;

  constructor(ground: PlacesGround) {
    this.#ground = ground;
  }

  /** A team's record must neither pull a private row into the team's folder nor write over it. */
  livesElsewhere({ kind, local_id, space }: RecordKey): boolean {
    const { rows } = this.#ground;
    if (space === PERSONAL) return false;
    if (kind === 'folder') {
      const folder = rows.findFolder(local_id);
      return folder !== null && spaceOf(folder) !== space;
    }
    const note = rows.findNote(local_id);
    if (!note) return false;
    const here = rows.spaceOfNote(note);
    if (here === space || this.#isLeaving(note)) return false;
    // A shared folder in which all is deleted is offered to nobody, and a device that deleted a note for good has no row of it.
    // There nothing stands in the team's way, so nothing does here.
    if (note.deleted_at && (here !== PERSONAL || this.isGoneForGood({ kind, local_id }))) return false;
    return !this.#isEvicted(note);
  }

  /** This person's other device has taken it into a shared folder whose key had not arrived here by then. */
  #isLeaving(note: NoteRow): boolean {
    const own = this.#sharedRecordOf(note.client_note_id);
    return own !== null && own.seq > 0 && own.dirty === 0 && !this.#ground.versions.standsIn(own);
  }

  /** Turns the cursor back to before the versions that were set aside for a row which is no longer in their way, or is older. */
  takeUpSetAside(space: string): void {
    const { database, records } = this.#ground;
    const mayLand = (aside: SyncRecord) =>
      !this.livesElsewhere(aside) || this.#isNewerThanShared(aside.local_id, aside.updated_at ?? 0);
    for (const record of records.findSetAside(space).filter(mayLand)) {
      database.operation('Error taking up a record that was set aside', () => {
        records.setCursor(space, Math.min(records.getCursor(space), Math.max(0, record.seq - 1)));
        records.write(record, { seq: 0, updated_at: null, aside: 0 });
      });
    }
  }

  /** What a team says of a note holds in its own folder alone. */
  speaksFor({ space }: RecordKey, note: NoteRow): boolean {
    return space === PERSONAL || this.#ground.rows.spaceOfNote(note) === space;
  }

  /**
   * This person's other device has taken the note out of the team's folder, and this one has put it there since. The note's own
   * record will say so, which is still to go up.
   */
  hasPutBack({ kind, local_id, space, payload }: PulledRecord): boolean {
    const { rows, records } = this.#ground;
    const movedTo = kind === 'note' && space !== PERSONAL && payload?.movedTo;
    if (!isRecord(movedTo) || !this.isOwn(movedTo)) return false;
    const isUnsent = records.find({ space: PERSONAL, kind, local_id })?.edited === 1;
    return isUnsent && rows.spaceOfRow({ kind, local_id }) === space;
  }

  /**
   * This person's other device has given the note to a team, and somebody has written in it here after that was known, but before the
   * team's version came. What he wrote over may hold what was taken out for the team.
   */
  isWrittenOverPrivate(pulled: PulledRecord, common: Fields): boolean {
    const { rows, versions } = this.#ground;
    return (
      versions.isFromBefore(pulled) && spaceOf(rows.findFolder(textOf(common.folderId))) === pulled.space
    );
  }

  /** Whoever has deleted the personal folder did not know of words that somebody has written in it, or of a note that he has put there. */
  holdsUnknownWords({ local_id, updatedAt }: PulledRecord): boolean {
    const { database, rows, records, versions } = this.#ground;
    const written = database.sql<NoteRow>(`
      SELECT * FROM notes WHERE folder_id = ? AND deleted_at IS NULL AND client_note_id IN
        (SELECT local_id FROM sync_records WHERE kind = 'note' AND space = '' AND edited = 1)`);
    return written.all(rows.findFolder(local_id)?.id).some((note) => {
      const key = { space: PERSONAL, kind: 'note', local_id: note.client_note_id } as const;
      if (lastChangeOf(records.find(key)) > updatedAt) return true;
      const common = versions.commonOf(note, PERSONAL);
      return common ? common.folderId !== local_id : !versions.standsIn(key);
    });
  }

  /**
   * A note that two devices moved into two shared folders stands whole in both. All devices take the newer one, but whoever
   * has deleted it in one takes nothing from those who wrote on in the other without his knowing.
   */
  outranksOtherSharedFolder(pulled: PulledRecord): boolean {
    const { kind, local_id, payload, updatedAt } = pulled;
    if (kind !== 'note' || !isWhole(payload) || !this.#isNewerThanShared(local_id, updatedAt)) return false;
    return !payload.deletedAt || this.#ground.versions.isKnownTo(pulled);
  }

  #isNewerThanShared(noteId: string, time: number): boolean {
    const own = this.#sharedRecordOf(noteId);
    return own !== null && time > lastChangeOf(own);
  }

  /** Null for a note that lies in no shared folder here. */
  #sharedRecordOf(noteId: string) {
    const { rows, records } = this.#ground;
    const note = rows.findNote(noteId);
    const space = note ? rows.spaceOfNote(note) : PERSONAL;
    return space === PERSONAL ? null : records.find({ space, kind: 'note', local_id: noteId });
  }

  /** This person has deleted it so among their own notes, perhaps before another of their devices gave it to a team. */
  isGoneForGood({ kind, local_id }: Omit<RecordKey, 'space'>): boolean {
    return this.#ground.records.find({ space: PERSONAL, kind, local_id })?.body_hash === TOMBSTONE_HASH;
  }

  isOwn(movedTo: Fields): boolean {
    const { self } = this.#ground.rows;
    return self !== null && movedTo.by === self;
  }

  markEvicted(note: Pick<NoteRow, 'id'>): void {
    this.#ground.database.sql('INSERT OR IGNORE INTO sync_evicted (note_id) VALUES (?)').run(note.id);
  }

  #isEvicted(note: Pick<NoteRow, 'id'>): boolean {
    const evicted = this.#ground.database.sql('SELECT 1 FROM sync_evicted WHERE note_id = ?');
    return evicted.get(note.id) !== undefined;
  }
}
