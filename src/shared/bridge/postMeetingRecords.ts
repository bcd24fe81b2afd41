import type { MeetingTrackKind, TranscriptBusyState } from './meetingRecords.ts';

export type MeetingReprocessState = 'queued' | 'running' | 'done' | 'skipped' | 'failed' | 'cancelled';
export type MeetingReprocessStage = 'decoding' | 'transcribing' | 'diarizing' | 'aligning' | 'saving';

export interface MeetingReprocessStateEvent {
  noteId: number;
  state: MeetingReprocessState;
  /** Why it was skipped. */
  reason?: string | null;
  busy?: TranscriptBusyState | null;
  stage?: MeetingReprocessStage;
  track?: MeetingTrackKind | null;
  /** From 0. */
  sessionIndex?: number;
  sessionCount?: number;
  engineId?: string;
}

/** The counts are of one batch, which begins when a note enters an idle queue. */
export interface ReprocessQueueStatus {
  /** Not counting the running one. */
  queued: number;
  current: { noteId: number; title: string | null; audioSeconds: number; startedAt: string } | null;
  done: number;
  skipped: number;
  failed: number;
  total: number;
  audioSecondsLeft: number;
  etaSeconds: number;
  secondsPerAudioHour: number;
  /** The rate comes from this batch, not from an assumption. */
  measured: boolean;
}

export type CancelMeetingReprocessResult =
  { success: true } | { success: false; reason: 'invalid-note' | 'running' | 'not-queued' };

type DiarizationEngineUnavailableReason = 'helper-missing' | 'engine-missing' | 'not-downloaded';
export type ReprocessEngineUnavailableReason = DiarizationEngineUnavailableReason | 'no-word-timings';

/** A local speech engine that can transcribe a meeting again. The first of a list is the default. */
export interface ReprocessEngine {
  /** "<provider>:<model>". */
  id: string;
  provider: 'fluid' | 'whisper' | 'nvidia' | 'cohere' | 'qwen';
  model: string;
  label: string;
  downloaded: boolean;
  wordTimings: boolean;
  downloadBytes?: number;
  /** The small English recogniser answers in this model's place. */
  standIn?: boolean;
  /** Of the built-in engine: the id of the speech model that it works with. */
  runs?: string;
  /** Set exactly when it cannot be picked. */
  unavailableReason?: ReprocessEngineUnavailableReason;
}

export interface DiarizationEngine {
  id: string;
  provider: string;
  model: string;
  label: string;
  downloaded: boolean;
  /** Null: any number. */
  maxSpeakers: number | null;
  unavailableReason?: DiarizationEngineUnavailableReason;
}

export interface QwenAsrDownloadProgress {
  model: string;
  type: 'progress' | 'complete' | 'error';
  percentage: number;
  error?: string;
  sequence: number;
}

export interface ReprocessMeetingRequest {
  /** The stages to run again; the others use what they found last time. */
  redo: { words?: boolean; speakers?: boolean };
  engineId?: string;
  diarizerId?: string;
  /** The user included. Null detects it, absent keeps the last choice. */
  numSpeakers?: number | null;
  language?: string;
}

export type ReprocessMeetingRefusal =
  | 'invalid-note'
  | 'invalid-request'
  | 'nothing-to-redo'
  | 'unknown-engine'
  | 'unknown-diarizer'
  | 'invalid-speaker-count'
  | 'recording'
  | 'no-audio'
  | 'coverage'
  | 'speaker-models-missing'
  | ReprocessEngineUnavailableReason;

/** Why archived audio cannot safely replace a transcript. */
export type AudioCoverageProblem =
  | 'no-audio'
  | 'missing-system-track'
  | 'missing-mic-track'
  | 'system-start-unknown'
  | 'mic-start-unknown'
  | 'system-empty'
  | 'mic-empty'
  | 'mic-coverage'
  | 'system-coverage'
  | 'mic-hole'
  | 'system-hole';

export type ReprocessMeetingResult =
  | { success: true; queued: true }
  | { success: false; reason: ReprocessMeetingRefusal; coverage?: AudioCoverageProblem };

export interface MeetingPipelineRun {
  engineId: string | null;
  diarizerId: string | null;
  numSpeakers: number | null;
  ranAt: string | null;
}

export interface MeetingPipelineInfo {
  hasAudio: boolean;
  lastRun: MeetingPipelineRun | null;
  /** The engine of the cached words, and whether every track has cached speakers. */
  cached: { words: string | null; speakers: boolean };
  expectedSpeakers: number | null;
  recording: boolean;
  reprocessing: boolean;
  trackKinds: MeetingTrackKind[];
  coverage: { ok: boolean; reason: AudioCoverageProblem | null } | null;
  /** Waits to run, also across restarts. */
  pendingRequest: (ReprocessMeetingRequest & { id: string; requestedAt: string | null }) | null;
}
