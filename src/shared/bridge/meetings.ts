import type { IpcResult } from '../ipcResult.ts';
import type {
  MeetingAutoEndRequest,
  MeetingCaptureEvent,
  MeetingDetectionPreferences,
  MeetingLinesMissing,
  MeetingNotificationData,
  MeetingStartOptions,
  MeetingStartResult,
  MeetingStopResult,
  MeetingSystemAudioInterruption,
  MeetingTrackKind,
  MeetingTranscriptionOptions,
  NotificationPreferences,
  PendingMeetingNote,
} from './meetingRecords.ts';
import { push, request, send, signal } from './member.ts';
import type { SystemAudioStrategy } from './systemAccess.ts';

/** The two streams of a running meeting. */
export const meetingTranscriptionMembers = {
  meetingTranscriptionPrepare:
    request<(options: MeetingTranscriptionOptions) => IpcResult & { alreadyPrepared?: boolean }>(),
  meetingTranscriptionStart: request<(options: MeetingStartOptions) => MeetingStartResult>(),
  /** `heardAt`, in epoch milliseconds, only of sound that has waited in the window. */
  meetingTranscriptionSend: send<[buffer: Uint8Array, source: MeetingTrackKind, heardAt?: number]>(),
  meetingCaptureEvent: send<[sessionId: string, event: MeetingCaptureEvent]>(),
  meetingTranscriptionSetSystemAudioAvailable:
    request<(sessionId: string, available: boolean) => IpcResult & { reason?: 'stale-session' }>(),
  meetingTranscriptionStop: request<(expectedSessionId?: string) => MeetingStopResult>(),
  /** The next recording waits for this one's stop. */
  meetingTranscriptionMakeWay: send<[sessionId: string]>(),
  meetingTranscriptionCancel: request<() => IpcResult & { reason?: 'recording-active' }>(),
  onMeetingTranscriptionSegment: push<{
    text: string;
    source: MeetingTrackKind;
    /** A "retract" takes back a final text. */
    type: 'partial' | 'final' | 'retract';
    timestamp?: number;
    /** Who seems to say a partial text of the others. */
    speaker?: string;
    speakerName?: string;
  }>(),
  /** Speakers that turned out to be one person. */
  onMeetingSpeakersMerged:
    push<Array<{ keep: string; remove: string; displayName?: string | null; similarity: number }>>(),
  onMeetingSessionSpeakerConfigUpdated: push<{ enabled: boolean; expectedCount: number }>(),
  /** Null once the sound can be saved again. */
  onMeetingTranscriptionError: push<string | null>(),
  /** Null once what is said is written down again. The sound is recorded all the time. */
  onMeetingLinesMissing: push<MeetingLinesMissing | null>(),
  onMeetingSystemAudioSilent: push<{ systemAudioStrategy: SystemAudioStrategy }>(),
  onMeetingSystemAudioDegraded: signal(),
  onMeetingSystemAudioInterrupted: push<MeetingSystemAudioInterruption>(),
  onMeetingSystemAudioResumed: push<{ recovered?: boolean } | undefined>(),
  onMeetingAutoEndRequested: push<MeetingAutoEndRequest>(),
  /** The computer has slept. What is said from now on needs a new recording of the same note. */
  onMeetingBreakOver: push<{ sessionId: string }>(),
  /** The note into which an earlier page of this window recorded when it was lost. Answered once. */
  meetingTranscriptionTakeLost: request<() => number | null>(),
  /** The note into which a meeting is recorded at this moment. */
  getRecordedNoteId: request<() => number | null>(),
};

export const meetingDetectionMembers = {
  /** From the first moment of a recording's start to the first of its stop. */
  isMeetingRecorded: request<() => boolean>(),
  onMeetingRecordedChanged: push<boolean>(),
  /** The user speaks a message into this window's chat, or no longer does. */
  spokenMessageChanged: send<[isSpoken: boolean]>(),
  meetingDetectionGetPreferences:
    request<
      () => { success: true; preferences: MeetingDetectionPreferences } | { success: false; error: string }
    >(),
  meetingDetectionSetPreferences: request<(preferences: Partial<MeetingDetectionPreferences>) => IpcResult>(),
  syncNotificationPreferences: request<(preferences: Partial<NotificationPreferences>) => IpcResult>(),
  joinCalendarMeeting: request<(eventId: string) => IpcResult>(),
  startManualMeeting: request<() => void>(),
  /** Answered once; the signal says that there is something to ask for. */
  getPendingMeetingNoteNavigation: request<() => PendingMeetingNote | null>(),
  onMeetingNoteNavigationPending: signal(),
};

/** The small window that offers to record a meeting. */
export const meetingNotificationMembers = {
  getMeetingNotificationData: request<() => MeetingNotificationData | null>(),
  /** The service shows the window now. */
  meetingNotificationReady: request<() => void>(),
  meetingNotificationRespond:
    request<(detectionId: string, action: 'start' | 'join' | 'dismiss') => IpcResult>(),
  onMeetingNotificationData: push<MeetingNotificationData>(),
};
