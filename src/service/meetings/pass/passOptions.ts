import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { MeetingReprocessStage } from '../../../shared/bridge/postMeetingRecords.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import type { AlignedSegment } from '../alignment/records.ts';
import type { WordOptions } from '../engines/engineDeps.ts';
import type { SpeakerOptions } from '../engines/helperEngines.ts';

export interface PassProgress {
  stage: MeetingReprocessStage;
  track: MeetingTrackKind | null;
  sessionIndex?: number;
  sessionCount?: number;
}

export interface TrackTranscription {
  words?: TimedWord[];
  /** The speech model behind the engine; the engine itself unless it is said. */
  model?: string;
  /** Of an uploaded mix only: finished lines, which are then taken as they are. */
  transcriptSegments?: AlignedSegment[];
  speakerSegments?: DiarizationSegment[];
}

export interface PassOptions {
  ffmpegPath: string | null;
  engineId: string;
  diarizerId: string;
  transcribe(engineId: string, wav: string, options: WordOptions): Promise<TrackTranscription>;
  diarize(
    diarizerId: string,
    wav: string,
    options: SpeakerOptions,
  ): Promise<{ segments: DiarizationSegment[] }>;
  /** A voice's fingerprint from its samples. Without it the pass takes none. */
  embed?: ((samples: Float32Array) => Promise<Float32Array | null>) | null;
  /** What is not redone comes from the cache where it can. Both by default. */
  redo?: { words: boolean; speakers: boolean };
  /** ISO time at which this pass first began, before it stepped aside: what it finished since then is not redone. */
  resumesFrom?: string | null;
  skipSpeakers?: boolean;
  /** Everyone, the user included. */
  numSpeakers?: number | null;
  /** The people on the call beside the user; counts only without `numSpeakers`. */
  remoteSpeakers?: number | null;
  language?: string | null;
  context?: string | null;
  onProgress?(progress: PassProgress): void;
  signal?: AbortSignal | undefined;
  logger: Logger;
}

/**
 * The exact count for a track's diarizer, or null to detect it. During a call the microphone's track holds the
 * loudspeakers too, and a forced count would fold the room's voices into theirs.
 */
export function trackSpeakerCount(
  track: MeetingTrackKind,
  { numSpeakers = null, remoteSpeakers = null }: Pick<PassOptions, 'numSpeakers' | 'remoteSpeakers'>,
  { callAudio, uploadedMix }: { callAudio: boolean; uploadedMix: boolean },
): number | null {
  if (track === 'mic') return callAudio ? null : numSpeakers;
  if (uploadedMix) return numSpeakers;
  return numSpeakers ? Math.max(1, numSpeakers - 1) : remoteSpeakers || null;
}
