import type {
  KbSpacesHint,
  LabelColor,
  LabelDecisionResult,
  LabelExplanation,
  LabelItem,
  LabelLinkSnapshot,
  LabelLinkState,
  LabelListFilters,
  LabelMutationResult,
  LabelNoteDetails,
  LabelNoteItem,
  LabelNotesPage,
  LabelOpenActionGroup,
  LabelOverview,
  LabelProposal,
  LabelResult,
  LabelReviewItem,
  LabelSettings,
  NoteLabelLink,
} from './labelRecords.ts';
import { push, request } from './member.ts';
import type { NoteCursor } from './noteRecords.ts';

export interface LabelFields {
  name: string;
  color?: LabelColor;
  description?: string | null;
  kbSpace?: string | null;
  autoApply?: boolean;
}

export const labelMembers = {
  getLabels: request<() => LabelItem[]>({ channel: 'labels-list' }),
  createLabel: request<(fields: LabelFields) => LabelMutationResult>({ channel: 'labels-create' }),
  updateLabel: request<(id: number, patch: Partial<LabelFields>) => LabelMutationResult>({
    channel: 'labels-update',
  }),
  deleteLabel: request<(id: number) => LabelResult>({ channel: 'labels-delete' }),
  mergeLabels: request<(sourceId: number, targetId: number) => LabelMutationResult>({
    channel: 'labels-merge',
  }),
  getLabelsForNotes: request<(noteIds: number[]) => Record<number, NoteLabelLink[]>>({
    channel: 'labels-for-notes',
  }),
  applyLabel: request<(noteIds: number[], labelId: number) => LabelDecisionResult>({
    channel: 'labels-apply',
  }),
  rejectLabel: request<(noteIds: number[], labelId: number) => LabelDecisionResult>({
    channel: 'labels-reject',
  }),
  restoreLabelLinks: request<(snapshots: LabelLinkSnapshot[]) => LabelResult & { restored?: number }>({
    channel: 'labels-restore-links',
  }),
  getLabelNotes: request<
    (labelId: number, options?: { state?: LabelLinkState; query?: string; limit?: number }) => LabelNoteItem[]
  >({ channel: 'labels-notes' }),
  getLabelNotesPage: request<
    (
      labelId: number,
      options: { filters?: LabelListFilters; cursor?: NoteCursor | null; limit?: number },
    ) => LabelNotesPage
  >({ channel: 'labels-notes-page' }),
  /** Across all pages. */
  getLabelNoteIds: request<(labelId: number, filters?: LabelListFilters) => number[]>({
    channel: 'labels-note-ids',
  }),
  getLabelNoteDetails: request<(noteIds: number[]) => Record<number, LabelNoteDetails>>({
    channel: 'labels-note-details',
  }),
  getLabelOverview: request<(labelId: number) => LabelOverview | null>({ channel: 'labels-overview' }),
  getLabelOpenActions: request<(labelId: number) => LabelOpenActionGroup[]>({
    channel: 'labels-open-actions',
  }),
  explainLabel: request<(labelId: number) => LabelExplanation | null>({ channel: 'labels-explain' }),
  setLabelFeatureExcluded: request<
    (labelId: number, feature: string, excluded: boolean) => LabelMutationResult
  >({ channel: 'labels-set-feature-excluded' }),
  findMoreForLabel: request<(labelId: number) => LabelResult & { labeled?: number; suggested?: number }>({
    channel: 'labels-find-more',
  }),
  /** Of every label when none is named. */
  getLabelReviewQueue: request<(labelId?: number | null) => LabelReviewItem[]>({
    channel: 'labels-review-queue',
  }),
  getLabelProposals: request<() => LabelProposal[]>({ channel: 'labels-calendar-proposals' }),
  acceptLabelProposal: request<
    (proposal: { domain: string; name: string; color?: LabelColor }) => LabelMutationResult & {
      suggested?: number;
    }
  >({ channel: 'labels-accept-proposal' }),
  getLabelSettings: request<() => LabelSettings>({ channel: 'labels-get-settings' }),
  setLabelSettings: request<(settings: Partial<LabelSettings>) => LabelSettings>({
    channel: 'labels-set-settings',
  }),
  getKbSpacesHint: request<() => KbSpacesHint>({ channel: 'labels-kb-spaces-hint' }),
  onLabelsChanged: push<{ reason?: string; noteIds?: number[] }>({ emptyPayload: {} }),
};
