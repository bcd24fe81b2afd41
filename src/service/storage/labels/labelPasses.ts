/*
 * Gathers what a classifier pass needs to know about notes, links, voices and labels, and writes
 * the decisions of that pass back. Reading gives way to other work between steps, so the input is
 * no single snapshot and may be outdated when the decisions arrive. Writing therefore reads each
 * link again and changes it only if it is absent or still an open suggestion of the classifier.
 * The counts returned cover actual changes, not decisions received.
 */
import type { LabelItem, LabelReason, NoteLabelLink } from '../../../shared/bridge/labelRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { turnTaker } from '../../core/inTurns.ts';
import type { Store } from '../store.ts';
import { ON_LIVE_NOTE, originOf, type WithStoredReason } from './labelRows.ts';
import type { Labels } from './labels.ts';

export interface LinkKey {
  noteId: number;
  labelId: number;
}

export interface ClassifiedLink extends LinkKey, Pick<NoteLabelLink, 'state' | 'source'> {
  confirmed: boolean;
  origin: LabelReason['origin'];
}

interface ClassifiedNote extends Pick<NoteItem, 'id' | 'title' | 'participants'> {
  event_title: string | null;
  /** The application that an imported recording was made in. */
  app: unknown;
}

/** All that one pass reads. Notes in the trash take no part. */
export interface LabelClassifierInput {
  notes: ClassifiedNote[];
  links: ClassifiedLink[];
  /** The saved voices that were heard in each note. */
  speakers: Array<{ note_id: number; profile_id: number; name: string }>;
  labels: LabelItem[];
}

export interface LabelDecision extends LinkKey {
  action: 'auto' | 'suggest';
  score: number | null;
  reason: LabelReason;
}

export type LabelPassCounts = Record<'suggested' | 'applied' | 'removed' | 'updated', number>;

type LinkRow = WithStoredReason<Pick<NoteLabelLink, 'state' | 'source' | 'score' | 'reason'>>;

export const noPassCounts = (): LabelPassCounts => ({ suggested: 0, applied: 0, removed: 0, updated: 0 });

/**
 * Each page starts after the last id read, so notes added or deleted between pages can't shift the
 * rest, as they would with an offset. The `json_valid` test comes first because `json_extract`
 * raises an error on malformed JSON, which would fail the whole page.
 */
const NOTES = `
  SELECT n.id, n.title, n.participants, e.summary AS event_title,
    CASE WHEN json_valid(n.transcript_meta) THEN json_extract(n.transcript_meta, '$.importedFrom.app') END AS app
  FROM notes n LEFT JOIN calendar_events e ON e.id = n.calendar_event_id
  WHERE n.deleted_at IS NULL AND n.id > ? ORDER BY n.id LIMIT 500`;

const LINKS = `
  SELECT note_id AS noteId, label_id AS labelId, state, source, confirmed_at IS NOT NULL AS confirmed, reason
  FROM note_labels link WHERE ${ON_LIVE_NOTE}`;

/**
 * The name in the profile wins. The one kept with the mapping serves when the profile is gone or
 * has no name.
 */
const SPEAKERS = `
  SELECT note_id, profile_id, IFNULL(p.display_name, link.display_name) AS name
  FROM speaker_mappings link LEFT JOIN speaker_profiles p ON p.id = profile_id
  WHERE profile_id IS NOT NULL AND ${ON_LIVE_NOTE} ORDER BY note_id, profile_id`;

/** The only link that a pass may change. One that came from the calendar waits for the user. */
const isOwnSuggestion = ({ state, source, reason }: LinkRow): boolean =>
  state === 'suggested' && source === 'auto' && originOf(reason) === 'classifier';

/** What the classifier reads and writes. */
export class LabelPasses {
  readonly #store: Store;
  readonly #labels: Labels;

  constructor(store: Store, labels: Labels) {
    this.#store = store;
    this.#labels = labels;
  }

  /** Years of notes are read piece by piece, while others have their turns. */
  async getLabelClassifierInput(): Promise<LabelClassifierInput> {
    type Row = LinkKey & Omit<LinkRow, 'score'> & { confirmed: number };
    const endStep = turnTaker();
    const notes: ClassifiedNote[] = [];
    const readOn = this.#store.sql<ClassifiedNote>(NOTES);
    // If the first page ends with id 812, the next asks for ids above 812. An empty page ends the
    // loop, so `notes` has a last element whenever the next page is read.
    for (let more = readOn.all(0); more.length > 0; more = readOn.all(notes.at(-1)?.id)) {
      notes.push(...more);
      await endStep();
    }
    const links = this.#store.sql<Row>(LINKS).all();
    await endStep();
    return {
      notes,
      links: links.map(({ reason, ...link }) => ({
        ...link,
        confirmed: link.confirmed === 1,
        origin: originOf(reason),
      })),
      speakers: this.#store.sql<LabelClassifierInput['speakers'][number]>(SPEAKERS).all(),
      labels: this.#labels.getLabels(),
    };
  }

  /** Each link is looked at anew: since the pass read it, the user may have decided on it, or deleted its note. */
  writeLabelDecisions(decisions: readonly LabelDecision[], stale: readonly LinkKey[] = []): LabelPassCounts {
    return this.#store.operation('Error writing label decisions', () => {
      const counts = noPassCounts();
      for (const decision of decisions) {
        const outcome = this.#write(decision);
        if (outcome) counts[outcome] += 1;
      }
      // Withdrawals follow the decisions. A key in both lists loses its suggestion again, but
      // keeps its link if the decision applied the label, since that is no longer a suggestion.
      for (const key of stale) if (this.#withdraw(key)) counts.removed += 1;
      return counts;
    });
  }

  #link({ noteId, labelId }: LinkKey): LinkRow | undefined {
    return this.#store
      .sql<LinkRow>('SELECT state, source, score, reason FROM note_labels WHERE note_id = ? AND label_id = ?')
      .get(noteId, labelId);
  }

  /**
   * Returns the count that this decision adds to, or null when nothing was changed.
   */
  #write(decision: LabelDecision): keyof LabelPassCounts | null {
    const { noteId, labelId, action, score } = decision;
    const state = action === 'auto' ? 'applied' : 'suggested';
    const reason = JSON.stringify(decision.reason);
    const link = this.#link(decision);
    // Rejected links stay as they are, and so do applied ones, even those that an earlier pass
    // applied by itself.
    if (link && !isOwnSuggestion(link)) return null;
    // Repeating the same suggestion writes nothing, so `updated_at` stays and no change is
    // counted. Reasons are compared as JSON text, so a different order of keys already counts as a
    // change.
    if (link?.state === state && link.score === score && link.reason === reason) return null;
    // The select finds no row if the note or the label was removed for good, and so no link to
    // something missing is created. On conflict the source needs no update: only a link with
    // source 'auto' gets this far.
    const write = this.#store.sql(`
      INSERT INTO note_labels (note_id, label_id, state, source, score, reason)
      SELECT notes.id, labels.id, ?, 'auto', ?, ? FROM notes, labels WHERE notes.id = ? AND labels.id = ?
      ON CONFLICT DO UPDATE SET
        state = excluded.state, score = excluded.score, reason = excluded.reason, updated_at = CURRENT_TIMESTAMP`);
    if (write.run(state, score, reason, noteId, labelId).changes === 0) return null;
    // A suggestion that stays one is 'updated'. A new link counts under its state, and a
    // suggestion that is now applied counts as 'applied'.
    return link && state === 'suggested' ? 'updated' : state;
  }

  /**
   * Deletes the row and does not mark it rejected, so a later pass is free to suggest the label
   * again.
   */
  #withdraw(key: LinkKey): boolean {
    const link = this.#link(key);
    if (!link || !isOwnSuggestion(link)) return false;
    this.#store
      .sql('DELETE FROM note_labels WHERE note_id = ? AND label_id = ?')
      .run(key.noteId, key.labelId);
    return true;
  }
}
