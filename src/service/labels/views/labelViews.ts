/*
 * Answers what a label's page asks: details of notes, an overview, pages of notes, ids and open
 * actions. Filters from the window are cleaned first, then turned into one SQL condition that the
 * page, its total and the id list share, so the three agree on which notes pass. Person, open
 * actions and unnamed speakers cannot be judged in SQL. For those the facts of the label's notes
 * are worked out first, and the ids that pass go into the condition.
 */
import type {
  LabelListFilters,
  LabelListItem,
  LabelNoteDetails,
  LabelNotesPage,
  LabelOpenActionGroup,
  LabelOverview,
} from '../../../shared/bridge/labelRecords.ts';
import { type Fields, fieldsOf, textOf } from '../../../shared/looseJson.ts';
import { sanitizeNoteIds } from '../../../shared/storage/noteTrash.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { LIST_ORDER, NOTE_LIST_COLUMNS, NOTE_WHEN_SQL } from '../../storage/notes/noteList.ts';
import { positiveIdOrNull, sanitizeNoteCursor } from '../../storage/values.ts';
import { metaCounts } from '../../transcripts/metaCounts.ts';
import type { NoteCache } from '../../transcripts/noteCache.ts';
import { mergePeople } from '../../transcripts/people.ts';
import { overviewOf, readNoteFacts } from './noteFacts.ts';

type Filters = Required<LabelListFilters>;

const MAX_DETAIL_IDS = 500;
const MAX_ID_LIST = 5000;
const PAGE_DEFAULT = 100;
const PAGE_MAX = 500;
export const MAX_QUERY = 200;
const MAX_PERSON_KEY = 320;
/**
 * Accepts a day alone or a day with a time. Both compare as text, and a day alone sorts before any
 * time on that day.
 */
const DATE = /^\d{4}-\d\d-\d\d( \d\d:\d\d:\d\d)?$/;

const CARRIES_LABEL = `
  id IN (SELECT note_id FROM note_labels WHERE label_id = @labelId AND state = 'applied') AND deleted_at IS NULL`;

/**
 * The backslash is the escape sign that `listCondition` puts before wildcards in the pattern; the
 * two must stay in step.
 */
const TITLE_MATCHES = "title LIKE @pattern ESCAPE '\\'";
const TEXT_MATCHES = 'id IN (SELECT value FROM json_each(@found))';

const dateOrNull = (value: unknown): string | null => (DATE.test(textOf(value)) ? textOf(value) : null);

/** A filter of the wrong form is dropped; the others stay. */
function cleanFilters(sent: unknown): Filters {
  // What arrives is unchecked, so each field is tested on its own. The flags count only when
  // exactly `true`, and a person key that is too long is dropped rather than cut, since a cut key
  // would name someone else.
  const { person, from, to, openActions, unnamed, query } = fieldsOf(sent);
  return {
    person: typeof person === 'string' && person.length <= MAX_PERSON_KEY ? person : null,
    from: dateOrNull(from),
    to: dateOrNull(to),
    openActions: openActions === true,
    unnamed: unnamed === true,
    query: textOf(query).trim().slice(0, MAX_QUERY),
  };
}

/** SQL for the notes that pass: `found` hold the words, and `kept` passed the filters which SQL cannot judge. */
function listCondition(
  labelId: number,
  { from, to, query }: Filters,
  found: number[],
  kept: number[] | null,
) {
  // Null and empty text drop out in the `filter(Boolean)` below. An empty `kept` array is truthy
  // and stays, so "nobody passed" gives no rows, while null means that no such filter was set.
  const conditions = [
    CARRIES_LABEL,
    kept && 'id IN (SELECT value FROM json_each(@kept))',
    query && `(${TITLE_MATCHES} OR ${TEXT_MATCHES})`,
    from && `${NOTE_WHEN_SQL} >= @from`,
    to && `${NOTE_WHEN_SQL} < @to`,
  ];
  // Wildcards in the query are escaped to stand for themselves: `100%` becomes `%100\%%`, which
  // finds '100% sure' but not '1000 more'.
  const pattern = `%${query.replace(/[\\%_]/g, '\\$&')}%`;
  return {
    where: conditions.filter(Boolean).join(' AND '),
    values: { labelId, from, to, found: JSON.stringify(found), pattern, kept: JSON.stringify(kept) },
  };
}

/** What a label's page shows. Transcripts stay in the service: only what was worked out of them goes to the window. */
export class LabelViews {
  readonly #store: DatabaseManager;
  readonly #cache: NoteCache;
  readonly #selfEmails: () => Iterable<string>;

  constructor(store: DatabaseManager, cache: NoteCache, selfEmails: () => Iterable<string>) {
    this.#store = store;
    this.#cache = cache;
    this.#selfEmails = selfEmails;
  }

  async getLabelNoteDetails(noteIds: unknown): Promise<Record<number, LabelNoteDetails>> {
    const facts = await readNoteFacts(this.#store, this.#cache, sanitizeNoteIds(noteIds, MAX_DETAIL_IDS));
    // A note that is deleted or unknown has no facts, so its id is simply absent from the record.
    return Object.fromEntries(facts.map(({ id, details }) => [id, details]));
  }

  async getLabelOverview(labelId: number): Promise<LabelOverview> {
    return overviewOf(await this.#factsOfLabel(labelId), this.#selfEmails());
  }

  /** Pages go by key: a note's date can move between two of them, and an offset would then skip or repeat rows. */
  async getLabelNotesPage(labelId: number, options: Fields): Promise<LabelNotesPage> {
    const { where, values } = await this.#filtered(labelId, options.filters);
    // A missing or unusable limit gives 100 rows, and a larger one than 500 is held to 500.
    const size = Math.min(positiveIdOrNull(options.limit) ?? PAGE_DEFAULT, PAGE_MAX);
    const cursor = sanitizeNoteCursor(options.cursor);
    // The limit applies inside, before the join fetches each row's link. The outer ORDER BY is
    // needed because a join does not promise to keep the inner order. The id breaks ties between
    // equal dates, so the cursor compares both together.
    const page = this.#store.sql<Omit<LabelListItem, 'link'> & LabelListItem['link']>(`
      SELECT page.*, source, confirmed_at FROM (
        SELECT ${NOTE_LIST_COLUMNS} FROM notes
        WHERE ${where} ${cursor ? `AND (${NOTE_WHEN_SQL}, id) < (@when, @id)` : ''} ORDER BY ${LIST_ORDER} LIMIT @limit
      ) page JOIN note_labels ON note_id = page.id AND label_id = @labelId ORDER BY sort_when DESC, page.id DESC`);
    // One row more than asked tells whether another page follows. With a size of 2 and three
    // matches, three rows come back, two are shown, and the cursor points at the second.
    const rows = page.all({ ...values, ...cursor, limit: size + 1 });
    const last = rows.length > size ? rows[size - 1] : undefined;
    // Counted without the cursor, so the total covers the whole filtered list and not just what is
    // left of it.
    const counted = this.#store.sql<{ total: number }>(`SELECT COUNT(*) AS total FROM notes WHERE ${where}`);
    return {
      items: rows
        .slice(0, size)
        .map(({ source, confirmed_at, ...note }) => ({ ...note, link: { source, confirmed_at } })),
      nextCursor: last ? { when: last.sort_when, id: last.id } : null,
      total: counted.get(values)?.total ?? 0,
    };
  }

  async getLabelNoteIds(labelId: number, filters: unknown): Promise<number[]> {
    const { where, values } = await this.#filtered(labelId, filters);
    return this.#ids(`${where} ORDER BY ${LIST_ORDER} LIMIT ${MAX_ID_LIST}`, values);
  }

  /** The newest note first, and in it the earliest action. */
  getLabelOpenActions(labelId: number): LabelOpenActionGroup[] {
    // Notes without stored meta are skipped in SQL. Those whose meta yields no open action fall
    // out only after it has been read.
    const notes = this.#store.sql<Omit<LabelOpenActionGroup, 'actions'> & { meta: string }>(`
      SELECT id AS noteId, space_id AS spaceId, folder_id AS folderId, IFNULL(title, '') AS title,
        ${NOTE_WHEN_SQL} AS "when", transcript_meta AS meta
      FROM notes WHERE ${CARRIES_LABEL} AND transcript_meta IS NOT NULL ORDER BY ${LIST_ORDER}`);
    return notes
      .all({ labelId })
      .map(({ meta, ...note }) => ({
        ...note,
        actions: metaCounts(meta).actions.toSorted((a, b) => a.start - b.start),
      }))
      .filter(({ actions }) => actions.length > 0);
  }

  /**
   * The condition may carry ORDER BY and LIMIT at its end, as `getLabelNoteIds` uses it. It goes
   * into the statement as it stands, so values from the window belong in `values`.
   */
  #ids(where: string, values: object): number[] {
    const rows = this.#store.sql<{ id: number }>(`SELECT id FROM notes WHERE ${where}`).all(values);
    return rows.map(({ id }) => id);
  }

  #factsOfLabel(labelId: number) {
    return readNoteFacts(this.#store, this.#cache, this.#ids(CARRIES_LABEL, { labelId }));
  }

  async #filtered(labelId: number, sent: unknown) {
    const filters = cleanFilters(sent);
    const { person, openActions, unnamed } = filters;
    // The search covers a note's words, while titles are matched by the LIKE in the condition.
    // With an empty query the condition uses neither.
    const found = this.#store.labelLinks.findLabelNotes(labelId, filters.query, MAX_ID_LIST);
    // The cheap way out: reading the facts of every note under the label is needed only for the
    // three filters below.
    if (!person && !openActions && !unnamed) return listCondition(labelId, filters, found, null);
    const notes = await this.#factsOfLabel(labelId);
    // A person found on no note gives an empty set, which is still truthy and so lets nothing
    // through. Without a person filter this is null and everything passes.
    const withPerson =
      person && new Set(mergePeople(notes, this.#selfEmails()).find(({ key }) => key === person)?.noteIds);
    const kept = notes
      .filter(({ id }) => !withPerson || withPerson.has(id))
      .filter(
        ({ details }) => (!openActions || details.openActions > 0) && (!unnamed || details.unnamed > 0),
      );
    return listCondition(
      labelId,
      filters,
      found,
      kept.map(({ id }) => id),
    );
  }
}
