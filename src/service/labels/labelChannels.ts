/*
 * Answers the label calls that windows make through the hub. Label ids are checked here, then
 * storage, the views or the service do the work. A successful change to labels, links or settings
 * ends in `announce`, which tells the windows and queues a classifier pass over all notes; a
 * refusal does neither. `findMoreForLabel` stays outside this, as its pass sends its own event.
 */
import type { LabelDecisionResult } from '../../shared/bridge/labelRecords.ts';
import { labelMembers } from '../../shared/bridge/labels.ts';
import { fieldsOf, listOf, textOf } from '../../shared/looseJson.ts';
import { sanitizeNoteIds } from '../../shared/storage/noteTrash.ts';
import type { Hub } from '../core/hub/hub.ts';
import { afterAnswer } from '../storage/afterAnswer.ts';
import type { DatabaseManager } from '../storage/databaseManager.ts';
import { refusal } from '../storage/labels/labelRows.ts';
import { positiveIdOrNull } from '../storage/values.ts';
import type { NoteCache } from '../transcripts/noteCache.ts';
import { readKbSpacesHint } from './kbSpacesHint.ts';
import type { LabelService } from './labelService.ts';
import { LabelViews, MAX_QUERY } from './views/labelViews.ts';
import { reviewQueue } from './views/reviewQueue.ts';

interface LabelChannelNeeds {
  database: DatabaseManager;
  service: LabelService;
  noteCache: NoteCache;
}

const MAX_NOTES_ASKED = 2000;
/** As many as one decision can be about, so that all of it can be undone. */
const MAX_SNAPSHOTS = 10_000;

/** What is no id becomes one that no label has. */
const idOf = (sent: unknown): number => positiveIdOrNull(sent) ?? 0;

export function registerLabelChannels(hub: Hub, { database, service, noteCache }: LabelChannelNeeds): void {
  const { labels, labelLinks: links } = database;
  // The addresses are passed as a function, so that the views can ask for them as they are at that
  // moment.
  const views = new LabelViews(database, noteCache, () => service.selfEmails());

  /** One decision can change what the classifier believes about any note. */
  function announce(reason: string, noteIds?: number[]): void {
    // The caller has its answer before the event goes out. Without `noteIds` the field is left out
    // instead of being sent as undefined.
    afterAnswer(() =>
      hub.push.broadcastToWindows('onLabelsChanged', { reason, ...(noteIds && { noteIds }) }),
    );
    service.passes.labelsChanged();
  }

  function changed<Result extends LabelDecisionResult>(reason: string, result: Result): Result {
    if (result.success) announce(reason, result.noteIds);
    return result;
  }

  // A list that is empty after cleaning is refused with the label's error, even where the label
  // exists. Otherwise the reason both picks the storage method and names the event.
  function decide(reason: 'applied' | 'rejected', sentIds: unknown, labelId: number): LabelDecisionResult {
    const noteIds = sanitizeNoteIds(sentIds);
    if (noteIds.length === 0) return refusal('LABEL_NOT_FOUND');
    return changed(
      reason,
      links[reason === 'applied' ? 'applyLabelToNotes' : 'rejectLabelOnNotes'](noteIds, labelId),
    );
  }

  hub.handle(labelMembers, {
    getLabels: () => labels.getLabels(),
    createLabel: (_window, fields) => changed('created', labels.createLabel(fieldsOf(fields))),
    updateLabel: (_window, id, patch) => changed('updated', labels.updateLabel(idOf(id), fieldsOf(patch))),
    deleteLabel: (_window, id) => changed('deleted', labels.deleteLabel(idOf(id))),
    // Two values that are no ids would both become 0 and look like the same label, so the source
    // is checked first.
    mergeLabels: (_window, sourceId, targetId) =>
      idOf(sourceId)
        ? changed('merged', labels.mergeLabels(sourceId, idOf(targetId)))
        : refusal('LABEL_NOT_FOUND'),
    // The feature goes on as it was sent, and storage refuses an empty one.
    setLabelFeatureExcluded: (_window, id, feature, excluded) =>
      changed('updated', labels.setLabelFeatureExcluded(idOf(id), feature, Boolean(excluded))),

    getLabelsForNotes: (_window, noteIds) =>
      links.getLabelsForNotes(sanitizeNoteIds(noteIds, MAX_NOTES_ASKED)),
    applyLabel: (_window, noteIds, id) => decide('applied', noteIds, idOf(id)),
    rejectLabel: (_window, noteIds, id) => decide('rejected', noteIds, idOf(id)),
    restoreLabelLinks: (_window, snapshots) =>
      changed('undo', links.restoreLabelLinks(listOf(snapshots).slice(0, MAX_SNAPSHOTS))),

    // The shortened query comes after the spread, so that it replaces the one sent.
    getLabelNotes: (_window, id, options) =>
      links.getLabelNotes(idOf(id), {
        ...fieldsOf(options),
        query: textOf(options?.query).slice(0, MAX_QUERY),
      }),
    getLabelNotesPage: (_window, id, options) => views.getLabelNotesPage(idOf(id), fieldsOf(options)),
    getLabelNoteIds: (_window, id, filters) => views.getLabelNoteIds(idOf(id), filters),
    getLabelNoteDetails: (_window, noteIds) => views.getLabelNoteDetails(noteIds),
    getLabelOverview: (_window, id) => (idOf(id) ? views.getLabelOverview(id) : null),
    getLabelOpenActions: (_window, id) => views.getLabelOpenActions(idOf(id)),
    // What is no id goes on as null here, and not as 0 like in the calls about one label.
    getLabelReviewQueue: (_window, id) =>
      reviewQueue(links.getPendingLabelSuggestions(positiveIdOrNull(id)), noteCache, service.selfEmails()),

    explainLabel: (_window, id) => service.explain(idOf(id)),
    findMoreForLabel: async (_window, id) =>
      idOf(id) ? { success: true, ...(await service.findMore(id)) } : refusal('LABEL_NOT_FOUND'),
    getLabelProposals: () => service.calendarProposals(),
    acceptLabelProposal: async (_window, proposal) =>
      changed('created', await service.acceptCalendarProposal(fieldsOf(proposal))),
    getLabelSettings: () => service.settings(),
    // The queued pass is what brings a changed setting to the notes, such as open suggestions
    // becoming automatic labels.
    setLabelSettings(_window, wanted) {
      const settings = service.setSettings(fieldsOf(wanted));
      announce('settings');
      return settings;
    },
    getKbSpacesHint: () => readKbSpacesHint(),
  });
}
