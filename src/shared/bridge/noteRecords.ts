import type { IpcResult } from '../ipcResult.ts';
import type { Flag } from './values.ts';

// Rows keep the database's column names; records made for the windows use their own. Times are UTC texts,
// "YYYY-MM-DD HH:MM:SS"; rows written by imports may hold an ISO text.

export type NoteType = 'personal' | 'meeting' | 'upload';

export interface NoteItem {
  id: number;
  title: string;
  /** As the user typed it, in Markdown. */
  content: string;
  /** What a note action made of it. */
  enhanced_content: string | null;
  enhancement_prompt: string | null;
  /** Fingerprint of the body and transcript that the enhanced text was made from. */
  enhanced_at_content_hash: string | null;
  note_type: NoteType;
  source_file: string | null;
  audio_duration_seconds: number | null;
  /** Null: the root of its space. */
  folder_id: number | null;
  space_id: number;
  /** JSON text of a list of transcript segments. */
  transcript: string | null;
  calendar_event_id: string | null;
  /** While the title equals it, the system may replace the title. */
  auto_title?: string | null;
  /** JSON text of a `TranscriptMeta`. */
  transcript_meta?: string | null;
  /** When the user first confirmed that this meeting is recorded. */
  consent_acknowledged_at?: string | null;
  consent_acknowledged_policy?: string | null;
  /** JSON text of a list of `CalendarAttendee`. */
  participants: string | null;
  /** Null follows the user's speaker setting. */
  diarization_enabled: Flag | null;
  /** The user included; null detects it. */
  expected_speaker_count: number | null;
  created_at: string;
  updated_at: string;
  /** The same on every device. */
  client_note_id: string;
  /** Set while it lies in Recently deleted, where it is read-only. */
  deleted_at: string | null;
}

/** What is written in a note. */
export type NoteText = 'title' | 'content' | 'enhanced_content' | 'transcript';

/** A typed note with an identity of the page's: whatever becomes of an answer, the same one is never made twice. */
export interface NewNote {
  identity: string;
  title: string;
  content: string;
  folderId: number | null;
  spaceId: number | null;
}

/** Who writes. Whoever does not say so leaves a copy of what he replaces in Recently deleted. */
export interface NoteWriteOptions {
  /** The user's own keys. */
  origin?: 'typing';
  /** All writes of one act leave one copy. */
  act?: string;
  /** The text over which `content` was written. What has come into the note since is joined to it. */
  over?: string | undefined;
}

/** A note that a search found. */
export interface FoundNote extends NoteItem {
  /** What it was found by, where that is not its title or its beginning. */
  passage?: string;
}

/** Where in a note the words stand that were looked for. */
export interface FoundPlace {
  of: Exclude<NoteText, 'title'>;
  text: string;
  /** Which of their occurrences in that text it begins with, from 0. */
  match: number;
}

/** The light row of lists. It never carries a body or a transcript. */
export interface NoteListItem
  extends Pick<
    NoteItem,
    | 'id'
    | 'title'
    | 'note_type'
    | 'folder_id'
    | 'space_id'
    | 'created_at'
    | 'updated_at'
    | 'deleted_at'
    | 'calendar_event_id'
    | 'source_file'
    | 'audio_duration_seconds'
    | 'auto_title'
  > {
  has_transcript: Flag;
  preview: string;
  /** Lists are ordered by it, newest first. */
  sort_when: string;
}

export interface FoundNoteListItem extends NoteListItem {
  /** False: nothing holds all that was looked for, and this has the most telling of it, or reads alike. */
  holdsAll?: boolean;
  /** Missing where the title alone holds the words. */
  found?: FoundPlace;
  /** The words as they are written there, where they were mistyped. */
  respelled?: string;
}

/** Where the next page starts. */
export interface NoteCursor {
  when: string;
  id: number;
}

export interface NotesPageQuery {
  folderId?: number | null;
  spaceId?: number | null;
  /** With a space and no folder: only the notes outside any folder. */
  rootOnly?: boolean;
  /** Meetings, or everything else. */
  kind?: 'meeting' | 'note' | null;
  noteType?: NoteType | null;
  limit?: number;
  cursor?: NoteCursor | null;
}

export interface NotesPage {
  items: NoteListItem[];
  nextCursor: NoteCursor | null;
  /** Of the whole list. */
  total: number;
}

export interface DeletedNoteItem
  extends Pick<
    NoteItem,
    | 'id'
    | 'title'
    | 'note_type'
    | 'folder_id'
    | 'space_id'
    | 'source_file'
    | 'audio_duration_seconds'
    | 'created_at'
    | 'updated_at'
  > {
  deleted_at: string;
  /** Its first words, by which one knows it without a title. */
  preview: string;
  folder_name: string | null;
  folder_is_default: Flag;
}

export interface NoteViewCounts {
  meetings: number;
  notes: number;
  deleted: number;
}

/** The columns that a window may write. */
export type NoteUpdates = Partial<
  Pick<
    NoteItem,
    | 'title'
    | 'content'
    | 'enhanced_content'
    | 'enhancement_prompt'
    | 'enhanced_at_content_hash'
    | 'folder_id'
    | 'space_id'
    | 'transcript'
    | 'calendar_event_id'
    | 'auto_title'
    | 'participants'
    | 'diarization_enabled'
    | 'expected_speaker_count'
    | 'client_note_id'
  >
>;

export interface FolderItem {
  id: number;
  name: string;
  /** Built in: it keeps its name and cannot be deleted. */
  is_default: Flag;
  sort_order: number;
  space_id: number;
  created_at: string;
  updated_at: string;
  client_folder_id: string;
  deleted_at: string | null;
  /** The team space that a shared folder syncs to. */
  shared_space_id?: string | null;
}

export interface RestoreNoteResult extends IpcResult {
  note?: NoteItem;
  /** Set when its folder had to be brought back with it. */
  folder?: FolderItem | null;
}

export interface SpaceItem {
  id: number;
  client_space_id: string;
  kind: 'private';
  name: string;
  emoji: string | null;
  sort_order: number;
  deleted_at: string | null;
  created_at: string;
  updated_at: string;
}

/** A saved prompt that runs over a note. */
export interface ActionItem {
  id: number;
  name: string;
  description: string;
  prompt: string;
  icon: string;
  is_builtin: Flag;
  sort_order: number;
  /** Names a built-in action in the user's language. */
  translation_key: string | null;
  created_at: string;
  updated_at: string;
}

export interface MeetingChapter {
  start: number;
  title: string;
}
export interface MeetingAction {
  id: string;
  start: number;
  text: string;
  owner?: string;
}
export interface MeetingInsights {
  chapters: MeetingChapter[];
  actions: MeetingAction[];
  questions: string[];
  /** Of the transcript they were made from. */
  transcriptHash: string;
  generatedAt: string;
}

/** What gave way in a transcript that holds all else of two versions. */
export interface LostInTranscript {
  /** By speakers' names, those that stand in their place. */
  names: Record<string, string>;
  /** Ids of lines whose words others have corrected as well. */
  lines: string[];
}

/** What the windows keep beside a transcript. The service only merges changes into it. */
export interface TranscriptMeta {
  insights?: MeetingInsights;
  /** Positions on the note's timeline. */
  pins?: number[];
  /** Ids of the insight actions that are ticked off. */
  actionsDone?: string[];
  /** The origin that pins and insights were timed against. */
  timelineAnchor?: number;
  importedFrom?: {
    source: string;
    key: string;
    kind: string;
    recordedAt: string;
    titleFrom: string;
    app?: string;
    speakerNames?: string[];
  };
  /** In Recently deleted: the texts that were replaced in another note, and the title that this bore then. */
  earlierOf?: {
    noteId: string;
    texts: NoteText[];
    title: string;
    /** By text, a print of what took its place. */
    next?: Partial<Record<NoteText, string>>;
    /** Of a transcript whose rest still stands in the note. */
    lost?: LostInTranscript;
    isBack?: boolean;
    /** In a team's folder: which of the note's versions there held them. */
    seq?: number;
  };
  [other: string]: unknown;
}
