import type { TranscriptBusyRefusal } from './meetingRecords.ts';

/** Why nothing was written about a note's speakers. */
export type SpeakerRefusal = TranscriptBusyRefusal | { success: false; error: 'Note not found' };

export interface NamingOptions {
  /** The name is that of somebody new, whoever else has it. */
  isNamesake?: boolean | undefined;
  /** Another speaker of this meeting has the name already. */
  isJoined?: boolean | undefined;
}

export interface NamedSpeaker {
  success: true;
  profileId: number | null;
  correction?: SpeakerCorrection | null;
  /** How many other meetings show the person's new name by now. */
  renamedIn?: number;
}

/** Who picked the name of a speaker: the user in the note or on the Voices screen, a saved voice, or the calendar. */
export type SpeakerMappingSource = 'user' | 'voices' | 'auto-profile' | 'auto-calendar';

export interface SpeakerMapping {
  note_id: number;
  speaker_id: string;
  profile_id: number | null;
  display_name: string;
  source?: SpeakerMappingSource | null;
  similarity?: number | null;
  created_at?: string | null;
  /** 1 where the user has given the voice a name that another one of this meeting had. */
  joined?: number | null;
}

export interface SpeakerProfile {
  id: number;
  display_name: string;
  email: string | null;
  /** Voice samples behind it. */
  sample_count: number;
  created_at: string;
  updated_at: string;
}

/** The user renamed a voice that the system had named, and the new name went to other meetings too. */
export interface SpeakerCorrection {
  id: number;
  fromName: string;
  toName: string;
  /** Meetings where the voice was renamed at once. */
  switched: number;
  /** Meetings where the name is only suggested. */
  review: number;
  notes: Array<{ noteId: number; title: string; createdAt: string; action: 'switched' | 'review' }>;
}

export type SpeakerCorrectionUndoResult =
  | { success: true; restored: number; skipped: number; noteIds: number[] }
  | { success: false; error: 'invalid-id' | 'not-found' | 'TRANSCRIPT_BUSY' | 'failed'; noteIds?: number[] };

export interface DiarizationSegment {
  start: number;
  end: number;
  speaker: string;
}

export interface DiarizationDownloadProgress {
  type: 'progress' | 'complete' | 'error';
  stage?: 'segmentation' | 'embedding' | 'vad' | 'extracting';
  downloaded_bytes?: number;
  total_bytes?: number;
  percentage?: number;
  error?: string;
  code?: string;
}

/** One voice in one meeting. */
export interface VoiceMemberRef {
  noteId: number;
  speakerId: string;
}

/** A stretch of one speaker that can be played. */
export interface VoiceClip {
  /** Seconds on the note's timeline. */
  start: number;
  end: number;
  /** For notes whose transcript is stamped in epoch milliseconds. */
  epochStartMs: number | null;
  text: string;
}

export interface VoiceMember extends VoiceMemberRef {
  noteTitle: string;
  date: string | null;
  talkSeconds: number;
  clip: VoiceClip | null;
}

export interface VoiceSample extends VoiceClip, VoiceMemberRef {
  noteTitle: string;
  date: string | null;
}

export interface VoiceCandidates {
  invitees: Array<{ email: string; name: string; profileId: number | null; count: number; total: number }>;
  /** The nearest saved voice that the calendar allows. */
  profile: {
    profileId: number;
    name: string;
    email: string | null;
    similarity: number;
    margin: number;
    anchored: boolean;
    strong: boolean;
  } | null;
  macWhisper: Array<{ name: string; count: number; total: number }>;
}

/** One person's voice across meetings. */
export interface VoiceCluster {
  /** The same for the same voices. */
  id: string;
  members: VoiceMember[];
  meetingCount: number;
  talkSeconds: number;
  firstDate: string | null;
  lastDate: string | null;
  samples: VoiceSample[];
  cohesion: { min: number; mean: number } | null;
  lowCohesion: boolean;
  /** A named profile that joined it. */
  anchor: { profileId: number; name: string; email: string | null } | null;
  candidates: VoiceCandidates;
  /** What the card fills in for the user to confirm. */
  prefill: {
    name: string;
    email: string | null;
    profileId: number | null;
    source: 'profile' | 'invitee' | 'macwhisper';
  } | null;
}

export interface VoiceDirectoryTotals {
  voices: number;
  recurring: number;
  recurringMeetings: number;
  meetings: number;
  once: number;
}

export interface VoiceDirectory {
  clusters: VoiceCluster[];
  totals: VoiceDirectoryTotals;
  builtAt: number;
  durationMs: number;
  threshold: number;
}

export interface VoiceDirectoryProgress {
  phase: 'reading' | 'comparing' | 'grouping' | 'done';
  done: number;
  total: number;
}

export type VoiceDirectoryFailure =
  | 'invalid'
  | 'name-required'
  | 'stale'
  | 'cancelled'
  | 'not-found'
  | 'no-members'
  | 'nothing-to-split'
  | 'profile-missing'
  | 'email-in-use'
  | 'TRANSCRIPT_BUSY'
  | 'failed';

export type VoiceDirectoryResult<Fields> =
  ({ success: true } & Fields) | { success: false; error: VoiceDirectoryFailure };
