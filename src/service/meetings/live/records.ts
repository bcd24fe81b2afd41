import type { MeetingTrackKind, TranscriptSegment } from '../../../shared/bridge/meetingRecords.ts';
import type { meetingTranscriptionMembers } from '../../../shared/bridge/meetings.ts';
import type { PushPayloads } from '../../../shared/bridge/member.ts';

type Pushes = PushPayloads<typeof meetingTranscriptionMembers>;

/** Speaks to the window that records. Does nothing once that is gone. */
export type PushToOwner = <Name extends keyof Pushes>(name: Name, ...payload: Pushes[Name]) => void;

export type SuppressionReason =
  'missing_start' | 'insufficient_signal' | 'double_talk' | 'mixed_signal' | 'weak_match' | 'render_bleed';

/** Whether a finished microphone line was only the loudspeakers. The measures are absent where nothing could be judged. */
export interface MicSegmentSuppression {
  suppress: boolean;
  reason: SuppressionReason;
  hasBleedEvidence?: boolean;
  likelyRenderBleed?: boolean;
  systemSpeaking?: boolean;
  averageCorrelation?: number;
  averageResidual?: number;
  averageExplained?: number;
  averageMicToSystemRatio?: number;
  bleedMatchCount?: number;
  sampleCount?: number;
}

/** One committed line of a running meeting. Its speaker is known at the end. */
export interface LiveTranscriptEntry
  extends Pick<TranscriptSegment, 'speaker' | 'speakerName' | 'speakerIsPlaceholder' | 'speakerStatus'> {
  text: string;
  source: MeetingTrackKind;
  /** Epoch milliseconds at which it began to be spoken. */
  timestamp?: number;
  /** Seconds later than that for a line that was held back. */
  committedAt: number;
  suppressionReason?: SuppressionReason;
  hasBleedEvidence: boolean;
  likelyRenderBleed: boolean;
}

/** A piece of sound on its way to the transcriber. */
export interface MeetingChunk {
  bytes: Uint8Array;
  /** Silence that fills the time of a capture's restart. */
  synthetic?: boolean;
  /** Epoch milliseconds, where the capture keeps a clock. */
  capturedAt?: number;
}

/** Turns the two sounds of a meeting into lines. */
export interface MeetingTranscriber {
  /** A stream's clock needs silence in the place of a muted chunk; a batch is better off without. */
  readonly needsSteadySound: boolean;
  /** False where some sound has got no text, which the pass after the meeting then writes. Known once it has finished. */
  readonly hasWrittenAll: boolean;
  start(): Promise<void>;
  take(source: MeetingTrackKind, chunk: MeetingChunk): void;
  /** No system sound will come. */
  dropSystem(): Promise<void>;
  /** Delivers the last words and answers all that it heard as plain text. */
  finish(): Promise<string>;
  /** Ends at once, without further lines. */
  abandon(): Promise<void>;
}
