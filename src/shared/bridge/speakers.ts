import type { IpcResult } from '../ipcResult.ts';
import type { TranscriptBusyRefusal } from './meetingRecords.ts';
import { push, request } from './member.ts';
import type {
  DiarizationDownloadProgress,
  DiarizationSegment,
  NamedSpeaker,
  NamingOptions,
  SpeakerCorrectionUndoResult,
  SpeakerMapping,
  SpeakerProfile,
  SpeakerRefusal,
  VoiceCluster,
  VoiceDirectory,
  VoiceDirectoryProgress,
  VoiceDirectoryResult,
  VoiceDirectoryTotals,
  VoiceMemberRef,
} from './speakerRecords.ts';

/** Who speaks when. */
export const diarizationMembers = {
  downloadDiarizationModels: request<() => IpcResult & { path?: string }>(),
  getDiarizationModelStatus: request<() => { available: boolean; modelsDownloaded: boolean }>(),
  deleteDiarizationModels: request<() => IpcResult>(),
  cancelDiarizationDownload: request<() => IpcResult & { message?: string }>(),
  onDiarizationDownloadProgress: push<DiarizationDownloadProgress>(),
  diarizeAudioFile:
    request<
      (
        filePath: string,
        options?: { numSpeakers?: number; threshold?: number; requestId?: string },
      ) => IpcResult & { segments?: DiarizationSegment[]; durationSeconds?: number }
    >(),
  /** Spreads a plain transcript over the speakers' turns. */
  mergeSpeakerText: request<
    (segments: DiarizationSegment[], text: string, duration: number) => IpcResult & { text?: string }
  >({ pack: ['segments', 'text', 'duration'] }),
};

/** The people of one note, and the voices that are known by name. */
export const speakerMembers = {
  getSpeakerMappings: request<(noteId: number) => SpeakerMapping[]>(),
  setSpeakerMapping:
    request<
      (
        noteId: number,
        speakerId: string,
        displayName: string,
        email?: string | null,
        profileId?: number | null,
        options?: NamingOptions,
      ) => NamedSpeaker | SpeakerRefusal
    >(),
  removeSpeakerMapping:
    request<(noteId: number, speakerId: string) => { success: true } | TranscriptBusyRefusal>(),
  /** As they were before the user's last naming of these voices, with what their people had learned from it, unless they have learned more since. */
  takeBackSpeakerMappings:
    request<
      (
        noteId: number,
        speakerIds: string[],
      ) => { success: true; isJoinedForGood: boolean } | TranscriptBusyRefusal
    >(),
  /** The person was suggested for these voices, and is none of them. */
  ruleOutSpeaker:
    request<
      (noteId: number, speakerIds: string[], profileId: number) => { success: true } | TranscriptBusyRefusal
    >(),
  speakerCorrectionUndo: request<(correction: { id: number }) => SpeakerCorrectionUndoResult>(),
  getSpeakerProfiles: request<() => SpeakerProfile[]>(),
  attachSpeakerEmail:
    request<
      (
        profileId: number,
        email: string | null,
      ) => IpcResult & { profile?: Omit<SpeakerProfile, 'created_at' | 'updated_at'> }
    >(),
  saveNoteSpeakerEmbeddings:
    request<(noteId: number, embeddings: Record<string, number[]>) => { success: true } | SpeakerRefusal>(),
};

export const meetingSpeakerMembers = {
  onMeetingDiarizationComplete: push<{ sessionId: string }>(),
  /** From which likeness on a saved voice names a speaker without asking; 0 is never. */
  setSpeakerMatchThreshold: request<(value: number) => IpcResult>({
    channel: 'meeting-set-speaker-match-threshold',
    pack: ['value'],
  }),
  setSpeakerDiarizationEnabled: request<(enabled: boolean) => IpcResult>({
    channel: 'meeting-set-speaker-diarization-enabled',
    pack: ['enabled'],
  }),
  setMeetingSessionSpeakerConfig: request<
    (config: { enabled: boolean; expectedCount: number; countIsExplicit?: boolean }) => IpcResult
  >({ channel: 'meeting-set-session-speaker-config' }),
};

/** Unnamed voices of all meetings, grouped into people. */
export const voiceDirectoryMembers = {
  voiceDirectoryBuild:
    request<(options?: { force?: boolean }) => VoiceDirectoryResult<{ directory: VoiceDirectory }>>(),
  voiceDirectoryCancel: request<() => { success: boolean; cancelled: boolean }>(),
  voiceDirectorySummary: request<() => VoiceDirectoryResult<{ summary: VoiceDirectoryTotals }>>(),
  voiceDirectoryApply:
    request<
      (naming: {
        clusterId: string;
        name: string;
        email?: string | null;
        profileId?: number | null;
        excludeMembers?: VoiceMemberRef[];
      }) => VoiceDirectoryResult<{
        applyId: number;
        profileId: number;
        mapped: number;
        notes: number;
        /** Keeps the excluded members apart. */
        splitId: number | null;
        leftOver: VoiceCluster | null;
        clusters: VoiceCluster[];
      }>
    >(),
  voiceDirectorySplit:
    request<
      (split: {
        clusterId: string;
        members: VoiceMemberRef[];
      }) => VoiceDirectoryResult<{ splitId: number; parts: VoiceCluster[]; clusters: VoiceCluster[] }>
    >(),
  voiceDirectorySkip:
    request<
      (skip: {
        clusterId: string;
      }) => VoiceDirectoryResult<{ skipId: number; skipped: number; clusters: VoiceCluster[] }>
    >(),
  /** Null clusters: the directory must be built again. */
  voiceDirectoryUndo:
    request<
      (step: {
        kind: 'apply' | 'split' | 'skip';
        id: number;
      }) => VoiceDirectoryResult<{ clusters: VoiceCluster[] | null; notes?: number }>
    >(),
  onVoiceDirectoryProgress: push<VoiceDirectoryProgress>(),
};
