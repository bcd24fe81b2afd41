/*
 * Reads and changes the links between notes and labels, one row for each pair, with a state of
 * applied, suggested or rejected. Applying and rejecting both go through `#decide`, which returns
 * how each link stood before, and `restoreLabelLinks` accepts entries of that shape to put the old
 * links back. Lists for display join the links to notes outside the trash; with a query, the word
 * search first yields ranked ids and the list keeps their order. Colors and reasons are stored as
 * plain text and are parsed on the way out.
 */
import type {
  LabelColor,
  LabelDecisionResult,
  LabelLinkSnapshot,
  LabelLinkState,
  LabelNoteItem,
  LabelResult,
  NoteLabelLink,
} from '../../../shared/bridge/labelRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { MAX_REVIEW_ITEMS } from '../../../shared/labels/labelLimits.ts';
import { type Fields, fieldsOf, recordsOf, textOrNull } from '../../../shared/looseJson.ts';
import { sanitizeNoteIds } from '../../../shared/storage/noteTrash.ts';
import { notesIn } from '../search/noteSearch.ts';
import type { WordSearch } from '../search/wordSearch.ts';
import type { Store } from '../store.ts';
import { positiveIdOrNull } from '../values.ts';
import { isLinkState, readColor, readReason, refusal, type WithStoredReason } from './labelRows.ts';
import type { Labels } from './labels.ts';

/** A pending suggestion, with what its review shows of the note. */
export interface LabelSuggestionRow
  extends Pick<NoteLabelLink, 'note_id' | 'label_id' | 'score' | 'reason'>,
    Pick<
      NoteItem,
      | 'title'
      | 'note_type'
      | 'created_at'
      | 'updated_at'
      | 'participants'
      | 'audio_duration_seconds'
      | 'folder_id'
      | 'space_id'
    > {
  label_name: string;
  label_color: LabelColor;
  transcript_bytes: number | null;
  enhanced_summary: string | null;
  content_head: string | null;
}

type LabelNoteRow = Omit<LabelNoteItem, 'link'> & WithStoredReason<LabelNoteItem['link']>;

const DEFAULT_LIMIT = 500;
const MAX_LIMIT = 2000;

/**
 * One JSON array stands for the whole list, so the SQL needs a single parameter however many ids
 * there are. Infinity sets no cap on their number.
 */
const idsAsJson = (ids: unknown) => JSON.stringify(sanitizeNoteIds(ids, Number.POSITIVE_INFINITY));

/**
 * The text columns are selected as blanks, so a long list loads no note bodies. With a search,
 * `found.key` is the position in the JSON array: for [9, 4], note 9 has key 0 and note 4 has key
 * 1, which keeps the best match first.
 */
const labelNotes = (searched: boolean) => `
  SELECT n.id, n.title, n.note_type, n.folder_id, n.space_id, n.source_file, n.audio_duration_seconds,
    n.calendar_event_id, n.participants, n.created_at, n.updated_at, n.deleted_at, n.client_note_id,
    '' AS content, NULL AS transcript, NULL AS enhanced_content, state, source, score, reason, confirmed_at
  FROM note_labels link JOIN notes n ON n.id = link.note_id
    ${searched ? 'JOIN json_each(@found) found ON found.value = link.note_id' : ''}
  WHERE label_id = @labelId AND state = @state AND n.deleted_at IS NULL
  ORDER BY ${searched ? 'found.key' : 'datetime(n.created_at) DESC, n.id DESC'} LIMIT @limit`;

/**
 * Adding 0 keeps SQLite from using this term to look rows up by rowid, so it only filters what the
 * search condition finds.
 */
const LABELLED =
  'rowid + 0 IN (SELECT note_id FROM note_labels WHERE label_id = @labelId AND state = @state)';

const PENDING_SUGGESTIONS = `
  SELECT note_id, label_id, score, reason, labels.name AS label_name, labels.color AS label_color, n.title,
    n.note_type, n.created_at, n.updated_at, n.participants, n.audio_duration_seconds, n.folder_id, n.space_id,
    octet_length(n.transcript) AS transcript_bytes, substr(n.enhanced_content, 1, 4000) AS enhanced_summary,
    substr(n.content, 1, 1000) AS content_head
  FROM note_labels JOIN labels ON labels.id = label_id JOIN notes n ON n.id = note_id
  WHERE state = 'suggested' AND n.deleted_at IS NULL AND (@labelId IS NULL OR label_id = @labelId)
  ORDER BY labels.name COLLATE NOCASE, label_id, IFNULL(score, 0) DESC, datetime(n.created_at) DESC, n.id DESC
  LIMIT ${MAX_REVIEW_ITEMS}`;

/** A link that the classifier found stays its find. */
const DECIDE = `
  INSERT INTO note_labels (note_id, label_id, state, source, confirmed_at) VALUES (?, ?, ?, 'user', CURRENT_TIMESTAMP)
  ON CONFLICT DO UPDATE SET state = excluded.state, confirmed_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP`;

/**
 * Selecting from `notes` and `labels` yields no row when either is gone, so nothing is inserted
 * and the change count is 0. A note in the trash still has its row, and gets its link back.
 */
const RESTORE = `
  INSERT OR REPLACE INTO note_labels (note_id, label_id, state, source, score, reason, confirmed_at, created_at)
  SELECT notes.id, labels.id, @state, @source, @score, @reason, @confirmedAt, IFNULL(@createdAt, CURRENT_TIMESTAMP)
  FROM notes, labels WHERE notes.id = @noteId AND labels.id = @labelId`;

/** Which notes carry which labels, and the user's decisions about that. */
export class LabelLinks {
  readonly #store: Store;
  readonly #labels: Labels;
  readonly #words: WordSearch;

  constructor(store: Store, labels: Labels, words: WordSearch) {
    this.#store = store;
    this.#labels = labels;
    this.#words = words;
  }

  /** Every note that was asked for has an entry, also one in the trash. */
  getLabelsForNotes(noteIds: unknown, { includeRejected = false } = {}): Record<number, NoteLabelLink[]> {
    const ids = sanitizeNoteIds(noteIds, Number.POSITIVE_INFINITY);
    const byNote: Record<number, NoteLabelLink[]> = Object.fromEntries(ids.map((id) => [id, []]));
    const links = this.#store.sql<WithStoredReason<NoteLabelLink>>(`
      SELECT link.*, name, color, kb_space FROM note_labels link JOIN labels ON labels.id = label_id
      WHERE note_id IN (SELECT value FROM json_each(?)) AND (? OR state <> 'rejected')
      ORDER BY name COLLATE NOCASE`);
    for (const link of links.all(JSON.stringify(ids), includeRejected ? 1 : 0)) {
      byNote[link.note_id]?.push({ ...link, color: readColor(link.color), reason: readReason(link.reason) });
    }
    return byNote;
  }

  getNoteLabels(noteId: number, options?: { includeRejected?: boolean }): NoteLabelLink[] {
    // The fallback covers an id that has no entry because sanitizing left it out.
    return this.getLabelsForNotes([noteId], options)[noteId] ?? [];
  }

  /** Puts a label on notes, or confirms it there. */
  applyLabelToNotes(noteIds: unknown, labelId: number): LabelDecisionResult {
    return this.#store.operation('Error applying label', () => {
      // This matches no row when the label is unknown, and `#decide` then refuses.
      this.#store.sql('UPDATE labels SET last_used_at = CURRENT_TIMESTAMP WHERE id = ?').run(labelId);
      return this.#decide(noteIds, labelId, 'applied');
    });
  }

  /** Dismisses a suggestion, or takes a label off. The classifier never brings it back to those notes. */
  rejectLabelOnNotes(noteIds: unknown, labelId: number): LabelDecisionResult {
    return this.#store.operation('Error rejecting label', () => this.#decide(noteIds, labelId, 'rejected'));
  }

  /** A snapshot that cannot be used is passed over. */
  restoreLabelLinks(snapshots: unknown): LabelResult & { restored?: number } {
    // Only a value that is no array is refused as a whole. A bad entry within an array just isn't
    // counted in `restored`.
    if (!Array.isArray(snapshots)) return refusal('LABEL_SNAPSHOT_INVALID');
    return this.#store.operation('Error restoring labels', () => ({
      success: true,
      restored: recordsOf(snapshots).filter((snapshot) => this.#restore(snapshot)).length,
    }));
  }

  /** The ids of those that hold the words, as the search in all notes finds them: the best match first. */
  findLabelNotes(labelId: number, query: string, limit: number, state: LabelLinkState = 'applied'): number[] {
    const { condition, scope, ...notes } = notesIn({ spaceId: null, folderId: null }, query);
    // The label filter joins the condition of the search itself, so `limit` counts only notes with
    // this label. Filtering the ids afterwards could leave fewer than asked for while more matches
    // exist. `labelId` and `state` fill the named parameters of `LABELLED`.
    const labelled = {
      ...notes,
      condition: `${condition} AND ${LABELLED}`,
      scope: { ...scope, labelId, state },
    };
    return this.#words.find(labelled, query, limit).ids;
  }

  /** Newest first; with a query, the best match first. */
  getLabelNotes(
    labelId: number,
    { state, query = '', limit }: { state?: unknown; query?: string; limit?: unknown } = {},
  ): LabelNoteItem[] {
    const wanted = isLinkState(state) ? state : 'applied';
    // A limit that is no positive id becomes 500, and one of 5000 is cut to 2000.
    const most = Math.min(positiveIdOrNull(limit) ?? DEFAULT_LIMIT, MAX_LIMIT);
    // A query without matches gives an empty array, which joins to no rows. The list is then empty
    // and doesn't fall back to all notes of the label.
    const found = query ? this.findLabelNotes(labelId, query, most, wanted) : [];
    const rows = this.#store
      .sql<LabelNoteRow>(labelNotes(query !== ''))
      .all({ labelId, state: wanted, found: JSON.stringify(found), limit: most });
    return rows.map(({ state, source, score, reason, confirmed_at, ...note }) => ({
      ...note,
      link: { state, source, score, reason: readReason(reason), confirmed_at },
    }));
  }

  /** Of every label when none is named: by label, the likeliest first. */
  getPendingLabelSuggestions(labelId: number | null): LabelSuggestionRow[] {
    const rows = this.#store.sql<WithStoredReason<LabelSuggestionRow>>(PENDING_SUGGESTIONS).all({ labelId });
    return rows.map((row) => ({
      ...row,
      label_color: readColor(row.label_color),
      reason: readReason(row.reason),
    }));
  }

  /**
   * Works out which notes take part, records their present links, and only then writes. The ids in
   * the answer may be fewer than those given.
   */
  #decide(givenIds: unknown, labelId: number, state: 'applied' | 'rejected'): LabelDecisionResult {
    if (!this.#labels.exists(labelId)) return refusal('LABEL_NOT_FOUND');
    // Unknown ids and notes in the trash drop out here, and an id given twice comes back once.
    const live = this.#store.sql<{ id: number }>(`
      SELECT id FROM notes WHERE id IN (SELECT value FROM json_each(?)) AND deleted_at IS NULL ORDER BY id`);
    const link = this.#store.sql<LabelLinkSnapshot['previous']>(`
      SELECT state, source, score, reason, confirmed_at, created_at FROM note_labels
      WHERE note_id = ? AND label_id = ?`);
    const noteIds = live.all(idsAsJson(givenIds)).map(({ id }) => id);
    // This must be read before the writes below, or it would hold the new state and nothing could
    // be undone. A null `previous` means that the note had no link to this label.
    const previous = noteIds.map((noteId) => ({
      noteId,
      labelId,
      previous: link.get(noteId, labelId) ?? null,
    }));
    for (const noteId of noteIds) this.#store.sql(DECIDE).run(noteId, labelId, state);
    return { success: true, noteIds, previous };
  }

  /**
   * Takes back one decision and tells whether the entry could be used. The entry comes from
   * outside, so each field is checked before it reaches the table.
   */
  #restore({ noteId, labelId, previous }: Fields): boolean {
    if (!Number.isSafeInteger(noteId) || !Number.isSafeInteger(labelId)) return false;
    // There was no link before, so undoing means deleting. It counts as restored even if the link
    // is already gone.
    if (previous === null || previous === undefined) {
      this.#store.sql('DELETE FROM note_labels WHERE note_id = ? AND label_id = ?').run(noteId, labelId);
      return true;
    }
    const { state, source, score, reason, confirmed_at, created_at } = fieldsOf(previous);
    // An unknown state or source rejects the whole entry, whereas an unusable score, reason or
    // date below is merely stored as null.
    if (!isLinkState(state) || (source !== 'user' && source !== 'auto')) return false;
    const { changes } = this.#store.sql(RESTORE).run({
      noteId,
      labelId,
      state,
      source,
      score: typeof score === 'number' ? score : null,
      reason: textOrNull(reason),
      confirmedAt: textOrNull(confirmed_at),
      createdAt: textOrNull(created_at),
    });
    return changes > 0;
  }
}
