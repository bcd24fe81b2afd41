import { create } from 'zustand';
import type { MeetingLinesMissing } from '../../../shared/bridge/meetingRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import type { MicrophoneState } from '../capture/meetingMicrophone.ts';

export interface StartRecordingArgs {
  noteId: number;
  noteTitle?: string | null;
  folderId?: number | null;
  /** Without one, the user's setting. */
  diarizationEnabled?: boolean | null;
  /** The user counts too. */
  expectedCount?: number | null;
  expectedCountIsExplicit?: boolean;
  /** It is started for a meeting, so the others are to be told. */
  meetingContext?: boolean;
  /** After a sleep of the computer, or the loss of a page: for the user it is still the same recording. */
  goesOn?: boolean;
  /** Where the same page goes on with it. */
  clockBeganAt?: number;
  /** The user has agreed to end a running recording for it. */
  endsRunning?: boolean;
}

/** The note stays after a stop, until the next start. It holds the lines. */
export interface MeetingRecordingState extends MicrophoneState {
  /** From the first moment of a start. */
  isRecording: boolean;
  isTranscribing: boolean;
  recordingNoteId: number | null;
  recordingNoteTitle: string | null;
  recordingFolderId: number | null;
  recordingStartedAt: number | null;
  micPartial: string;
  systemPartial: string;
  systemPartialSpeakerId: string | null;
  systemPartialSpeakerName: string | null;
  /** Set while the speakers of the last recording are told apart. */
  diarizationSessionId: string | null;
  sessionDiarizationEnabled: boolean;
  sessionExpectedCount: number;
  userTouchedStepper: boolean;
  /** Nothing that is said now is written down. The sound is recorded all the same. */
  linesMissing: MeetingLinesMissing | null;
  error: string | null;
  /** Rises with every error, so that the same text shows again. */
  errorNonce: number;
  systemAudioSilentWarning: boolean;
  systemAudioInterrupted: { recovering: boolean; reason: string } | null;
  systemAudioInterruptedNonce: number;
  /** Written by the view that has shown the interruption. */
  systemAudioInterruptedDeliveredNonce: number;
}

export const NOT_RECORDING = { isRecording: false, isTranscribing: false } as const;

/** What means something only while a recording runs. */
export const NOTHING_LIVE = {
  micPartial: '',
  systemPartial: '',
  systemPartialSpeakerId: null,
  systemPartialSpeakerName: null,
  linesMissing: null,
  systemAudioInterrupted: null,
  systemAudioSilentWarning: false,
  micStopped: false,
  micCaptureStatus: 'inactive',
  currentMicLevel: 0,
  recordingStartedAt: null,
} as const satisfies Partial<MeetingRecordingState>;

export const useMeetingRecordingStore = create<MeetingRecordingState>(() => ({
  ...NOT_RECORDING,
  ...NOTHING_LIVE,
  recordingNoteId: null,
  recordingNoteTitle: null,
  recordingFolderId: null,
  diarizationSessionId: null,
  sessionDiarizationEnabled: true,
  sessionExpectedCount: DEFAULT_EXPECTED_SPEAKER_COUNT,
  userTouchedStepper: false,
  error: null,
  errorNonce: 0,
  systemAudioInterruptedNonce: 0,
  systemAudioInterruptedDeliveredNonce: 0,
}));

export const { getState: getMeetingRecordingState, setState: setMeetingRecordingState } =
  useMeetingRecordingStore;

export const setMeetingRecordingError = (error: string, others: Partial<MeetingRecordingState> = {}): void =>
  setMeetingRecordingState(({ errorNonce }) => ({ ...others, error, errorNonce: errorNonce + 1 }));

export const clampSpeakerCount = (count: number): number => clamp(count, 1, MAX_SPEAKER_COUNT);
