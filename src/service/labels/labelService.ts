/*
 * Trains a model of each label from the stored links and turns its verdicts into suggested or
 * automatic links. Changes reach `classify` through the queue in `passes`, which also keeps two
 * passes from overlapping. A pass reads labels, notes and links, trains on all of them, fetches
 * topic vectors if it can, decides note by note and writes in batches. `explain` and
 * `calendarProposals` use the same reading but write nothing, while accepting a proposal writes
 * suggestions without a pass.
 */
import { attempt } from '../../shared/attempt.ts';
import type {
  LabelExplanation,
  LabelMutationResult,
  LabelProposal,
  LabelSettings,
} from '../../shared/bridge/labelRecords.ts';
import { groupBy } from '../../shared/groupBy.ts';
import type { Logger } from '../../shared/logger.ts';
import { type Fields, textOf } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Push } from '../core/hub/hub.ts';
import { mapInTurns } from '../core/inTurns.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import {
  type LabelDecision,
  type LabelPassCounts,
  type LinkKey,
  noPassCounts,
} from '../storage/labels/labelPasses.ts';
import { refusal } from '../storage/labels/labelRows.ts';
import { decideForNote, isOpenSuggestion } from './classifier/decideForNote.ts';
import { nameFromDomain, proposeDomainLabels } from './classifier/domainProposals.ts';
import { FeatureCache } from './classifier/featureCache.ts';
import { explainLabel, trainLabelModels } from './classifier/labelModels.ts';
import { type NoteVectorMap, nearestKnown } from './classifier/nearestKnown.ts';
import { featureKey, isIgnoredDomain } from './classifier/noteFeatures.ts';
import { THRESHOLDS } from './classifier/signals.ts';
import { LabelPassQueue } from './labelPassQueue.ts';

export interface LabelServiceNeeds {
  database: Pick<DatabaseManager, 'labels' | 'labelPasses' | 'calendars'>;
  /** What notes are about. Labels learn without it too. */
  vectors: { isReady(): boolean; getVectors(noteIds: readonly number[]): Promise<NoteVectorMap | null> };
  push: Push;
  logger: Logger;
}

const AUTO_APPLY_PREF = 'autoApply';
/** The first pass over years of notes suggests thousands. */
const WRITTEN_AT_ONCE = 200;

/** Runs the classifier over the notes whenever something that it learns from, or judges by, has changed. */
export class LabelService {
  /**
   * The queue chains each pass to the one before, so an error let through here would keep all
   * later passes from running.
   */
  readonly passes = new LabelPassQueue((noteIds) =>
    this.classify(noteIds).catch((error) => this.#warn('Label classifier pass failed', error)),
  );
  readonly #needs: LabelServiceNeeds;
  readonly #features = new FeatureCache();

  constructor(needs: LabelServiceNeeds) {
    this.#needs = needs;
  }

  /** In lower case. */
  selfEmails(): Set<string> {
    // If the calendars cannot be read, the user simply has no known addresses.
    const own = attempt(() => [...this.#needs.database.calendars.getSelfEmails()], []);
    return new Set(own.map((address) => address.toLowerCase()));
  }

  settings(): LabelSettings {
    // A preference that was never set counts as on.
    return { autoApply: this.#needs.database.labels.getLabelPref(AUTO_APPLY_PREF) !== false };
  }

  setSettings({ autoApply }: Fields): LabelSettings {
    if (typeof autoApply === 'boolean') this.#needs.database.labels.setLabelPref(AUTO_APPLY_PREF, autoApply);
    return this.settings();
  }

  /** Learns from all notes, and decides on the given ones, or with null on all. */
  async classify(noteIds: readonly number[] | null): Promise<LabelPassCounts> {
    const { database, push } = this.#needs;
    if (database.labels.getLabels().length === 0) return noPassCounts();
    const { labels, notes, links } = await this.#read();
    const wanted = noteIds && new Set(noteIds);
    // With null for `noteIds` the lookup gives undefined, which lets every note through.
    const targets = notes.filter(({ id }) => wanted?.has(id) ?? true);
    if (targets.length === 0) return noPassCounts();

    const { knownNoteIds, modelsFor } = await trainLabelModels(labels, notes, links);
    // The links were read before this wait, and the user may decide or delete in the meantime. The
    // write must therefore leave newer user decisions alone and skip notes that are gone.
    const neighboursOf = nearestKnown(await this.#vectors(knownNoteIds, targets), knownNoteIds);
    const linksByNote = groupBy(links, ({ noteId }) => noteId);
    const settings = this.settings();
    const decisions: LabelDecision[] = [];
    const stale: LinkKey[] = [];
    const counts = noPassCounts();
    // Taking everything out of both lists as they are handed over keeps a later batch from writing
    // the same decisions again.
    const write = () => {
      const written = database.labelPasses.writeLabelDecisions(decisions.splice(0), stale.splice(0));
      for (const [outcome, times] of Object.entries(written))
        counts[outcome as keyof LabelPassCounts] += times;
    };
    await mapInTurns(targets, ({ id: noteId, features }) => {
      // Neighbours are searched for only if a decision asks for them, and then once per note.
      let nearest: number[] | undefined;
      const neighbours = () => (nearest ??= neighboursOf(noteId));
      const own = linksByNote.get(noteId) ?? [];
      const actions = decideForNote({ features, neighbours }, modelsFor(features), own, settings);
      for (const { signals, ...action } of actions) {
        decisions.push({ noteId, ...action, reason: { origin: 'classifier', signals } });
      }
      // An open suggestion that this pass does not make again is no longer believed, so it is
      // withdrawn. Links the user decided are not touched by this.
      const isRenewed = ({ labelId }: LinkKey) => actions.some((action) => action.labelId === labelId);
      stale.push(...own.filter((link) => isOpenSuggestion(link) && !isRenewed(link)));
      // One note can add several entries, so a batch may run somewhat over: 199 waiting and 3 more
      // are written as 202.
      if (decisions.length + stale.length >= WRITTEN_AT_ONCE) write();
    });
    write();
    if (Object.values(counts).some(Boolean))
      push.broadcastToWindows('onLabelsChanged', { reason: 'classifier' });
    return counts;
  }

  /** Answers how many notes a pass over all of them has labeled, and how many suggestions the label has then. */
  async findMore(labelId: number): Promise<{ labeled: number; suggested: number }> {
    const { labels } = this.#needs.database;
    const labeledBefore = labels.getLabel(labelId)?.applied_count ?? 0;
    // Marking all notes as pending first makes the flush run a full pass even when nothing else
    // has changed.
    this.passes.labelsChanged();
    await this.passes.flush();
    const { applied_count = 0, suggested_count = 0 } = labels.getLabel(labelId) ?? {};
    // With 5 applied before and 7 after, 2 were labeled. Links removed during the wait could make
    // the difference negative, hence the floor of 0.
    return { labeled: Math.max(0, applied_count - labeledBefore), suggested: suggested_count };
  }

  async explain(labelId: number): Promise<LabelExplanation | null> {
    const { labels, notes, links } = await this.#read();
    const { models } = await trainLabelModels(labels, notes, links);
    const model = models.find((trained) => trained.labelId === labelId);
    if (!model) return null;
    const examples = model.positives.size;
    const minExamples = THRESHOLDS.AUTO_MIN_EXAMPLES;
    return {
      labelId,
      examples,
      signals: explainLabel(model),
      canAutoApply: examples >= minExamples,
      minExamples,
    };
  }

  async calendarProposals(): Promise<LabelProposal[]> {
    const { labels, notes, links } = await this.#read();
    // Suggested and automatic links are left out, so that proposals rest on the user's own
    // decisions.
    const applied = links.filter(({ state }) => state === 'applied');
    return proposeDomainLabels(notes, labels, applied);
  }

  /** Makes the label, and suggests it on every note with an invitee from the domain. It applies nothing. */
  async acceptCalendarProposal(proposal: Fields): Promise<LabelMutationResult & { suggested?: number }> {
    const { labels, labelPasses } = this.#needs.database;
    const domain = textOf(proposal.domain).trim().toLowerCase();
    // Checked before the label is made, so that a refused domain leaves no empty label behind.
    if (isIgnoredDomain(domain)) return refusal('LABEL_DOMAIN_INVALID');
    const created = labels.createLabel({
      name: proposal.name || nameFromDomain(domain),
      color: proposal.color,
    });
    if (!created.label) return created;
    const labelId = created.label.id;
    const feature = featureKey('domain', domain);
    const { notes } = await this.#read();
    // Notes without the domain drop out. The score is null because no model judged these, and the
    // 'calendar' origin tells them from the classifier's own suggestions.
    const seeds = notes.flatMap(({ id: noteId, features }): LabelDecision[] => {
      const count = features.get(feature)?.count;
      if (!count) return [];
      const signals = [{ kind: 'domain' as const, feature, label: domain, count }];
      return [{ noteId, labelId, action: 'suggest', score: null, reason: { origin: 'calendar', signals } }];
    });
    const { suggested } = labelPasses.writeLabelDecisions(seeds);
    // Read again, because the label as created does not yet count the new suggestions.
    return { success: true, label: labels.getLabel(labelId) ?? created.label, suggested };
  }

  async #read() {
    const input = await this.#needs.database.labelPasses.getLabelClassifierInput();
    return { ...input, notes: await this.#features.describe(input, this.selfEmails()) };
  }

  /**
   * Gives an empty map when there are too few known notes, the index is not ready, or it fails or
   * answers null, so that a pass goes on without topics. Targets can be known notes too, hence the
   * set.
   */
  async #vectors(
    knownIds: readonly number[],
    targets: ReadonlyArray<{ id: number }>,
  ): Promise<NoteVectorMap> {
    const { vectors } = this.#needs;
    if (knownIds.length < THRESHOLDS.MIN_SUPPORT || !vectors.isReady()) return new Map();
    const found = await vectors
      .getVectors([...new Set([...knownIds, ...targets.map(({ id }) => id)])])
      .catch((error) => this.#warn('Label topic vectors unavailable', error));
    return found ?? new Map();
  }

  /**
   * Returns undefined so that it can stand as the result of a failed call.
   */
  #warn(message: string, error: unknown): undefined {
    this.#needs.logger.warn(message, { error: messageOf(error) }, 'labels');
  }
}
