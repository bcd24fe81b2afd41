/*
 * Stores the labels, with their names, colors and settings, and a small table of preferences.
 * Input from a window is checked and cleaned before it is written, and expected failures come back
 * as refusals with a code. Creating, updating and merging end by reading the label again, so the
 * answer holds what is now stored along with fresh counts. Those counts come from the links to
 * notes outside the trash. A merge also moves links from one label to the other before the source
 * is deleted.
 */
import type {
  LabelFailure,
  LabelItem,
  LabelMutationResult,
  LabelResult,
} from '../../../shared/bridge/labelRecords.ts';
import type { LabelFields } from '../../../shared/bridge/labels.ts';
import { isLabelColor, pickLeastUsedColor } from '../../../shared/labels/labelColors.ts';
import {
  cleanLabelName,
  MAX_DESCRIPTION_LENGTH,
  MAX_KB_SPACE_LENGTH,
  MAX_NAME_LENGTH,
} from '../../../shared/labels/labelLimits.ts';
import { listOf, parseJson } from '../../../shared/looseJson.ts';
import type { Store } from '../store.ts';
import { ON_LIVE_NOTE, readColor, refusal } from './labelRows.ts';

/** As a window sent it: any field may hold anything. */
type LabelPatch = Partial<Record<keyof LabelFields | 'excludedFeatures', unknown>>;

/**
 * As SQLite holds it: a number for the flag, and JSON text for the list of features, or null when
 * that list is empty.
 */
interface LabelRow extends Omit<LabelItem, 'auto_apply' | 'excluded_features'> {
  auto_apply: number;
  excluded_features: string | null;
}

const MAX_EXCLUDED_FEATURES = 200;

/**
 * The test for the trash belongs to the join. In the WHERE clause it would drop labels without
 * links, which should appear with counts of 0. An applied link is either unconfirmed or an
 * example: of 5 applied links, 2 set by the classifier and never confirmed leave 3 examples.
 */
const withCounts = (condition: string) => `
  SELECT labels.*,
    COUNT(*) FILTER (WHERE state = 'applied') AS applied_count,
    COUNT(*) FILTER (WHERE state = 'suggested') AS suggested_count,
    COUNT(*) FILTER (WHERE state = 'applied' AND source = 'auto' AND confirmed_at IS NULL) AS unconfirmed_count,
    COUNT(*) FILTER (WHERE state = 'applied' AND (source = 'user' OR confirmed_at IS NOT NULL)) AS examples
  FROM labels LEFT JOIN note_labels link ON link.label_id = labels.id AND ${ON_LIVE_NOTE}
  WHERE ${condition} GROUP BY labels.id ORDER BY name COLLATE NOCASE, labels.id`;

/** What the user has said outranks what the classifier has, so that a merge never undoes a decision. */
const rankOf = (link: string) => `
  CASE WHEN ${link}.state = 'suggested' THEN 1 WHEN ${link}.state = 'rejected' THEN 3
    WHEN ${link}.source = 'auto' AND ${link}.confirmed_at IS NULL THEN 2 ELSE 4 END`;

/**
 * A tie keeps the link of the target, because of the `>=`. A rejection on the source (3) replaces
 * an unconfirmed automatic link on the target (2), while a mere suggestion (1) does not. Links are
 * copied here, and the source keeps its own until it is deleted.
 */
const MOVE_STRONGER_LINKS = `
  INSERT OR REPLACE INTO note_labels (note_id, label_id, state, source, score, reason, confirmed_at, created_at)
  SELECT note_id, @targetId, state, source, score, reason, confirmed_at, created_at FROM note_labels moved
  WHERE label_id = @sourceId AND NOT EXISTS (
    SELECT 1 FROM note_labels kept
    WHERE kept.label_id = @targetId AND kept.note_id = moved.note_id AND ${rankOf('kept')} >= ${rankOf('moved')})`;

/**
 * Drops whatever is no text or is empty, and keeps the first of any duplicates in its place.
 */
const featureKeys = (list: unknown): string[] => [
  ...new Set(listOf(list).filter((key): key is string => typeof key === 'string' && key !== '')),
];

const storedKeys = (keys: readonly string[]): string | null =>
  keys.length > 0 ? JSON.stringify(keys) : null;

/**
 * Missing and blank values both become null. Trimming comes before the cut, so leading spaces
 * don't use up the allowed length, and longer text is shortened without a refusal.
 */
const optionalText = (value: unknown, most: number): string | null =>
  String(value ?? '')
    .trim()
    .slice(0, most) || null;

const toLabel = (row: LabelRow): LabelItem => ({
  ...row,
  color: readColor(row.color),
  auto_apply: row.auto_apply !== 0,
  excluded_features: featureKeys(parseJson(row.excluded_features ?? '')),
});

/** For each field of a patch: its column, and what is stored there. */
const COLUMNS: ReadonlyArray<[field: keyof LabelPatch, column: string, clean: (value: unknown) => unknown]> =
  [
    ['name', 'name', cleanLabelName],
    ['color', 'color', String],
    ['description', 'description', (text) => optionalText(text, MAX_DESCRIPTION_LENGTH)],
    ['kbSpace', 'kb_space', (text) => optionalText(text, MAX_KB_SPACE_LENGTH)],
    ['autoApply', 'auto_apply', (isOn) => (isOn ? 1 : 0)],
    [
      'excludedFeatures',
      'excluded_features',
      (keys) => storedKeys(featureKeys(keys).slice(0, MAX_EXCLUDED_FEATURES)),
    ],
  ];

/** The labels themselves, and the few preferences about them. */
export class Labels {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getLabels(): LabelItem[] {
    return this.#store.sql<LabelRow>(withCounts('TRUE')).all().map(toLabel);
  }

  getLabel(id: number): LabelItem | null {
    const row = this.#store.sql<LabelRow>(withCounts('labels.id = ?')).get(id);
    return row ? toLabel(row) : null;
  }

  exists(id: number): boolean {
    return this.#store.sql('SELECT 1 FROM labels WHERE id = ?').get(id) !== undefined;
  }

  /**
   * More lenient than an update: an unusable color is replaced by the one that the fewest labels
   * have, and `autoApply` is on unless it is exactly false.
   */
  createLabel({ name, color, description, kbSpace, autoApply }: LabelPatch): LabelMutationResult {
    const fault = this.#faultOfName(cleanLabelName(name), null);
    if (fault) return refusal(fault);
    const { lastInsertRowid } = this.#store
      .sql('INSERT INTO labels (name, color, description, kb_space, auto_apply) VALUES (?, ?, ?, ?, ?)')
      .run(
        cleanLabelName(name),
        isLabelColor(color)
          ? color
          : pickLeastUsedColor(this.#store.sql<{ color: string }>('SELECT color FROM labels').all()),
        optionalText(description, MAX_DESCRIPTION_LENGTH),
        optionalText(kbSpace, MAX_KB_SPACE_LENGTH),
        autoApply === false ? 0 : 1,
      );
    return this.#answer(Number(lastInsertRowid));
  }

  /** A patch applies whole or not at all. */
  updateLabel(id: number, patch: LabelPatch): LabelMutationResult {
    if (!this.exists(id)) return refusal('LABEL_NOT_FOUND');
    // Its own id is left out of the search for namesakes, so a label can change just the case of
    // its name.
    const fault = patch.name !== undefined && this.#faultOfName(cleanLabelName(patch.name), id);
    if (fault) return refusal(fault);
    if (patch.color !== undefined && !isLabelColor(patch.color)) return refusal('LABEL_COLOR_INVALID');
    // All checks are done by now, so a refused patch has written nothing. Undefined means that a
    // field is left alone, whereas null for the description clears it. A patch without fields
    // writes nothing and still answers with the label.
    const changed = COLUMNS.filter(([field]) => patch[field] !== undefined);
    if (changed.length > 0) {
      // Column names come from `COLUMNS` and values are bound, so no text of the patch becomes
      // part of the SQL. `changed` supplies both in the same order, which the placeholders depend
      // on.
      const assignments = changed.map(([, column]) => `${column} = ?`).join(', ');
      this.#store
        .sql(`UPDATE labels SET ${assignments}, updated_at = CURRENT_TIMESTAMP WHERE id = ?`)
        .run(...changed.map(([field, , clean]) => clean(patch[field])), id);
    }
    return this.#answer(id);
  }

  setLabelFeatureExcluded(id: number, feature: unknown, excluded: boolean): LabelMutationResult {
    const keys = this.getLabel(id)?.excluded_features;
    if (!keys) return refusal('LABEL_NOT_FOUND');
    if (typeof feature !== 'string' || feature === '') return refusal('LABEL_FEATURE_INVALID');
    // A feature that is already excluded may be added twice here, since `updateLabel` removes
    // duplicates before storing.
    const excludedFeatures = excluded ? [...keys, feature] : keys.filter((key) => key !== feature);
    return this.updateLabel(id, { excludedFeatures });
  }

  deleteLabel(id: number): LabelResult & { id?: number } {
    return this.#store.operation('Error deleting label', () => {
      // The links go first, so that none is left pointing to a label that no longer exists.
      this.#store.sql('DELETE FROM note_labels WHERE label_id = ?').run(id);
      const { changes } = this.#store.sql('DELETE FROM labels WHERE id = ?').run(id);
      return changes > 0 ? { success: true, id } : refusal('LABEL_NOT_FOUND');
    });
  }

  /** The source goes away. Where a note has a link to both, the stronger one stays. */
  mergeLabels(sourceId: number, targetId: number): LabelMutationResult {
    // Merging a label into itself would end with deleting it.
    if (sourceId === targetId) return refusal('LABEL_MERGE_SAME');
    return this.#store.operation('Error merging labels', () => {
      // Both are read before anything changes: their lists of excluded features are needed below,
      // and a missing label must stop the merge before any link moves.
      const [source, target] = [this.getLabel(sourceId), this.getLabel(targetId)];
      if (!source || !target) return refusal('LABEL_NOT_FOUND');
      this.#store.sql(MOVE_STRONGER_LINKS).run({ sourceId, targetId });
      this.#store
        .sql('UPDATE labels SET excluded_features = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?')
        .run(storedKeys(featureKeys([...target.excluded_features, ...source.excluded_features])), targetId);
      // This comes last because it also deletes the links of the source, including the weaker ones
      // that were not copied.
      this.deleteLabel(sourceId);
      return this.#answer(targetId);
    });
  }

  /** Undefined when it is missing or unreadable. */
  getLabelPref(key: string): unknown {
    const row = this.#store
      .sql<{ value: string | null }>('SELECT value FROM label_prefs WHERE key = ?')
      .get(key);
    return parseJson(row?.value ?? '');
  }

  setLabelPref(key: string, value: unknown): void {
    this.#store
      .sql('INSERT OR REPLACE INTO label_prefs (key, value) VALUES (?, ?)')
      .run(key, JSON.stringify(value));
  }

  /**
   * Expects a name that `cleanLabelName` has already been through, and reports the first fault
   * found.
   */
  #faultOfName(name: string, ownId: number | null): LabelFailure | null {
    if (!name) return 'LABEL_NAME_REQUIRED';
    if (name.length > MAX_NAME_LENGTH) return 'LABEL_NAME_TOO_LONG';
    // For a new label `ownId` is null, and `id IS NOT NULL` holds for every row, so all names are
    // compared. A plain `<>` would yield null there and find no namesake. NOCASE ignores case for
    // ASCII letters only: "Work" clashes with "work", but "Äpfel" does not clash with "äpfel".
    const namesake = this.#store.sql('SELECT 1 FROM labels WHERE name = ? COLLATE NOCASE AND id IS NOT ?');
    return namesake.get(name, ownId) ? 'LABEL_NAME_TAKEN' : null;
  }

  #answer(id: number): LabelMutationResult {
    const label = this.getLabel(id);
    return label ? { success: true, label } : refusal('LABEL_NOT_FOUND');
  }
}
