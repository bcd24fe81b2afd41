import type { IpcResult } from '../ipcResult.ts';
import type { MeetingAudioStatus, MeetingPlaybackResult } from './meetingRecords.ts';
import { push, request } from './member.ts';
import type {
  CancelMeetingReprocessResult,
  DiarizationEngine,
  MeetingPipelineInfo,
  MeetingReprocessStateEvent,
  QwenAsrDownloadProgress,
  ReprocessEngine,
  ReprocessMeetingRequest,
  ReprocessMeetingResult,
  ReprocessQueueStatus,
} from './postMeetingRecords.ts';

/** The kept recording of a meeting. */
export const meetingAudioMembers = {
  getMeetingPlayback: request<(noteId: number) => MeetingPlaybackResult>(),
  getMeetingAudioStatus: request<(noteId: number) => MeetingAudioStatus>(),
  revealMeetingAudio: request<(noteId: number) => IpcResult>(),
  /** Of all meetings. */
  getMeetingAudioUsage: request<() => { fileCount: number; totalBytes: number }>(),
};

/** The pass that transcribes a meeting again, separates its speakers and rewrites its transcript. */
export const postMeetingMembers = {
  rebuildMeetingTranscript:
    request<
      (
        noteId: number,
      ) =>
        | { success: true; queued: true }
        | { success: false; reason: 'invalid-note' | 'recording' | 'no-audio' }
    >(),
  reprocessMeetingNote:
    request<(noteId: number, wanted: ReprocessMeetingRequest) => ReprocessMeetingResult>(),
  cancelMeetingReprocess: request<(noteId: number) => CancelMeetingReprocessResult>(),
  getMeetingPipelineInfo: request<(noteId: number) => MeetingPipelineInfo>(),
  onMeetingReprocessState: push<MeetingReprocessStateEvent>(),
  getReprocessQueueStatus: request<() => ReprocessQueueStatus>(),
  onReprocessQueueStatus: push<ReprocessQueueStatus>(),
  listReprocessEngines: request<() => ReprocessEngine[]>(),
  listDiarizationEngines: request<() => DiarizationEngine[]>(),
  /** What the pass after each meeting uses when a request names none. */
  setPostMeetingEngines: request<(engines: { engineId?: string; diarizerId?: string }) => IpcResult>({
    channel: 'meeting-set-post-meeting-engines',
  }),
  downloadQwenAsrModel: request<(model: string) => IpcResult>(),
  onQwenAsrDownloadProgress: push<QwenAsrDownloadProgress>(),
};
