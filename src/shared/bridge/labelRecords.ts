import type { NoteCursor, NoteItem, NoteListItem, NoteType } from './noteRecords.ts';

/** In the palette's order. */
export const LABEL_COLORS = ['slate', 'sage', 'clay', 'ochre', 'plum', 'teal', 'rust', 'sky'] as const;
export type LabelColor = (typeof LABEL_COLORS)[number];

/** Its counts leave out notes in Recently deleted. */
export interface LabelItem {
  id: number;
  name: string;
  color: LabelColor;
  description: string | null;
  /** Where an outside knowledge-base tool files its notes. */
  kb_space: string | null;
  /** The classifier may apply it by itself. */
  auto_apply: boolean;
  /** Learned clues that the user switched off. */
  excluded_features: string[];
  created_at: string;
  updated_at: string;
  last_used_at: string | null;
  applied_count: number;
  suggested_count: number;
  /** Applied by the classifier and not confirmed yet. */
  unconfirmed_count: number;
  /** Applied or confirmed by the user. */
  examples: number;
}

/** The classifier never overrides a rejection. */
export type LabelLinkState = 'applied' | 'suggested' | 'rejected';
type LabelLinkSource = 'user' | 'auto';

/** One clue for a label. */
export interface LabelSignal {
  kind: 'email' | 'domain' | 'speaker' | 'title' | 'word' | 'topic' | 'app';
  /** Names the clue: its kind, a colon and its value. */
  feature: string;
  label: string;
  count?: number;
  /** Of the decided notes with this clue, those that carry the label. */
  pos?: number;
  /** All decided notes with this clue. */
  n?: number;
  precision?: number;
  contribution?: number;
  excluded?: boolean;
}

export interface LabelReason {
  origin: 'classifier' | 'calendar';
  /** Strongest first. */
  signals: LabelSignal[];
}

/** A label on a note. */
export interface NoteLabelLink extends Pick<LabelItem, 'name' | 'color' | 'kb_space'> {
  note_id: number;
  label_id: number;
  state: LabelLinkState;
  source: LabelLinkSource;
  score: number | null;
  reason: LabelReason | null;
  confirmed_at: string | null;
  created_at: string;
  updated_at: string;
}

/** Puts one link back as it was; without a `previous` one, removes it. */
export interface LabelLinkSnapshot {
  noteId: number;
  labelId: number;
  previous: {
    state: LabelLinkState;
    source: LabelLinkSource;
    score: number | null;
    /** JSON text. */
    reason: string | null;
    confirmed_at: string | null;
    created_at: string;
  } | null;
}

export type LabelFailure =
  | 'LABEL_NAME_REQUIRED'
  | 'LABEL_NAME_TOO_LONG'
  | 'LABEL_NAME_TAKEN'
  | 'LABEL_NOT_FOUND'
  | 'LABEL_COLOR_INVALID'
  | 'LABEL_FEATURE_INVALID'
  | 'LABEL_MERGE_SAME'
  | 'LABEL_DOMAIN_INVALID'
  | 'LABEL_SNAPSHOT_INVALID';

export interface LabelResult {
  success: boolean;
  error?: LabelFailure;
}
export interface LabelMutationResult extends LabelResult {
  label?: LabelItem;
}
export interface LabelDecisionResult extends LabelResult {
  noteIds?: number[];
  /** For an undo. */
  previous?: LabelLinkSnapshot[];
}

/** A whole note without its texts. */
export interface LabelNoteItem extends NoteItem {
  link: Pick<NoteLabelLink, 'state' | 'source' | 'score' | 'reason' | 'confirmed_at'>;
}

export interface LabelListItem extends NoteListItem {
  link: Pick<NoteLabelLink, 'source' | 'confirmed_at'>;
}

export interface LabelListFilters {
  /** The `key` of a `LabelPerson`. */
  person?: string | null;
  /** UTC, a date or a date and time. */
  from?: string | null;
  /** Exclusive. */
  to?: string | null;
  openActions?: boolean;
  unnamed?: boolean;
  query?: string;
}

export interface LabelNotesPage {
  items: LabelListItem[];
  nextCursor: NoteCursor | null;
  total: number;
}

export interface LabelRowSpeaker {
  key: string;
  name: string | null;
  you: boolean;
  /** The "Speaker N" number of an unnamed voice. */
  number: number | null;
  profileId: number | null;
  email: string | null;
  /** Of the talk time, from 0 to 1. */
  share: number;
}

export interface LabelNoteDetails {
  durationSeconds: number;
  speakers: LabelRowSpeaker[];
  chapters: number;
  openActions: number;
  pins: number;
  hasInsights: boolean;
  /** Voices without a name. */
  unnamed: number;
  summaryLine: string | null;
}

/** Heard or invited; never the user. */
export interface LabelPerson {
  key: string;
  name: string;
  email: string | null;
  profileId: number | null;
  count: number;
  spoke: number;
  invited: number;
}

export interface LabelOverview {
  notes: number;
  meetings: number;
  otherNotes: number;
  totalSeconds: number;
  firstAt: string | null;
  lastAt: string | null;
  people: LabelPerson[];
  openActions: number;
  withInsights: number;
}

export interface LabelOpenAction {
  id: string;
  text: string;
  start: number;
  owner: string | null;
}

export interface LabelOpenActionGroup {
  noteId: number;
  spaceId: number;
  folderId: number | null;
  title: string;
  when: string;
  actions: LabelOpenAction[];
}

/** What a label has learned. */
export interface LabelExplanation {
  labelId: number;
  examples: number;
  signals: LabelSignal[];
  canAutoApply: boolean;
  minExamples: number;
}

/** A suggestion that waits for the user's word. */
export interface LabelReviewItem {
  noteId: number;
  labelId: number;
  labelName: string;
  labelColor: LabelColor;
  title: string;
  noteType: NoteType;
  folderId: number | null;
  spaceId: number | null;
  createdAt: string;
  startedAt: string | null;
  durationMs: number;
  people: Array<{ name: string | null; email: string | null }>;
  peopleCount: number;
  preview: string | null;
  previewSource: 'summary' | 'transcript' | 'notes' | null;
  /** The opening turns. */
  peek: Array<{ speaker: string | null; you: boolean; text: string }>;
  score: number | null;
  origin: LabelReason['origin'];
  signals: LabelSignal[];
}

/** A mail domain that recurs among the people of meetings. */
export interface LabelProposal {
  domain: string;
  name: string;
  count: number;
}

export interface LabelSettings {
  autoApply: boolean;
}

export interface KbSpaceHint {
  id: string | null;
  slug: string | null;
  name: string | null;
  /** `name` is an alias already. */
  private?: boolean;
}
export interface KbSpacesHint {
  available: boolean;
  spaces: KbSpaceHint[];
}
