// The records of one dictation, from the open microphone to the finished text.

import type { ScreenContextImage } from '../../shared/bridge/systemAccess.ts';
import type { Failure } from '../../shared/codedError.ts';
import type { AgentSelectionContext } from '../../shared/reasoning/agentSelectionContext.ts';
import type { FailureText } from '../../shared/reasoning/replyErrors.ts';
import type { EarlyTranscript, PcmTap } from './audio/pcmTap.ts';
import type { SegmentRecorder } from './audio/segmentRecorder.ts';
import type { LivePreview } from './capture/livePreview.ts';
import type { LocalSpeechGateState } from './rules/speechGate.ts';

/** What the engine does. It may record one dictation while it still works on those before it. */
export interface AudioManagerState {
  isRecording: boolean;
  /** The user waits for a text. */
  isProcessing: boolean;
  /** What the user said was an order to the assistant, which is being carried out. */
  isObeying: boolean;
  micCaptureStatus: MicCaptureStatus;
}

export type MicCaptureStatus = 'inactive' | 'active' | 'reconnecting' | 'unavailable';

/** A failure, or with the variant "default" a notice, that the user sees. */
export interface RecordingError extends Partial<Failure> {
  /** A code with a title of its own wins over it. */
  titleKey: string;
  /** A finished text that did not reach its place, for the user to read and copy. */
  transcript?: string;
  variant?: 'default' | 'destructive';
}

/** A dictation's outcome; an empty `text` means that no speech was recognised. */
export interface DictationTranscriptionResult extends ResultDirectives {
  success: true;
  text: string;
  /** The transcript as the speech engine returned it. */
  rawText?: string;
  /** The path that produced the text. Absent for the empty outcome. */
  source?: string;
  timings?: { transcriptionProcessingDurationMs: number; reasoningProcessingDurationMs: number };
  warning?: string;
  /** A local engine was given the 16 kHz copy instead of the compressed recording. */
  decodedRawWav?: boolean;
  /** ISO 8601 time at which the recording started. */
  analyticsOccurredAt?: string;
  clientTranscriptionId?: string;
  /** The model that produced the text. */
  model?: string | null;
  /** What was spoken, for the history. */
  recording?: DictationRecording;
}

/** What the text step banks for the one result that follows it. */
export interface ResultDirectives {
  assistantConversation?: AssistantConversationDirective;
  selectionEdit?: SelectionEditDirective;
  cleanupFailure?: CleanupFailure;
}

/** The command goes to the assistant panel instead of being pasted. */
export interface AssistantConversationDirective {
  transcript: string;
  /** What it begins with, and is pasted as any dictation. */
  dictated?: string;
  screenContext: ScreenContextImage | null;
  selectedContext?: AgentSelectionContext;
  deliverySessionId?: string;
  /** It was answered already, and the answer has no place but the panel. */
  answer?: string;
  /** The key of what there is to know beside the answer. */
  remark?: string;
  /** The user has gone on with something else. */
  isLate?: true;
}

/** The text replaces the selection that was captured when the key was pressed. */
export interface SelectionEditDirective {
  sessionId: string;
  /** The text is for a note of our own. Everywhere else only its words are wanted. */
  isMarkdown?: boolean;
  /** For the panel, if the place does not take the text. */
  command: Pick<AssistantConversationDirective, 'transcript' | 'selectedContext'>;
}

export type CleanupFailure = FailureText;

/** The dictation was to be translated, and the source text is delivered instead. */
export interface TranslationFallbackNotice {
  reason: 'unreachable' | 'failed';
}

export type { AgentSelectionContext };

/** A recording with what its row in the history tells of it. It travels with its dictation, so that two never mix. */
export interface DictationRecording {
  audio: Blob;
  durationSeconds: number | null;
  /** ISO 8601 time at which it started. */
  analyticsOccurredAt: string;
  routeKind: RouteKind;
  /** The history has it, or nobody wants it: what kept it safe from a crash lets go of it. */
  release?(): void;
}

/** Marks the history rows of translated dictations. */
export type RouteKind = 'translation' | null;

/** What the engines may want of a recording beside its sound. */
export interface BatchAudioMetadata {
  /** Its segments could not be joined, and only the largest was kept. */
  salvagedRecording?: boolean;
  /** The transcript that an online model committed while the user spoke. */
  streamedText?: string;
  /** Has transcribed a long recording while it lasted, but for its end. */
  early?: EarlyTranscript;
  /** The whole recording as 16 kHz mono 16-bit WAV. */
  rawWav?: Uint8Array<ArrayBuffer>;
  /** How loud it was; absent when nothing measured all of it. */
  speechGate?: LocalSpeechGateState;
}

/** A recording that is transcribed as a whole. */
export interface BatchRecording extends DictationRecording, BatchAudioMetadata {}

export interface CaptureConstraints {
  audio: MediaTrackConstraints;
}

/** An open microphone with what it has heard since; made by a start, or ahead of a likely one. */
export interface PreparedCapture {
  stream: MediaStream;
  constraints: CaptureConstraints;
  /** Null when the dictation will be streamed, or when no recorder could be started. */
  recorder: SegmentRecorder | null;
  /** Null unless an offline engine will read it. */
  pcmTap: PcmTap | null;
  /** Null unless a local engine shows or commits text while the user speaks. */
  livePreview: LivePreview | null;
  /** Epoch milliseconds at which the stream came back open. */
  startedAt: number;
}
