import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';

/** Begins the speaker of another person at the user's microphone. */
export const ROOM_PREFIX = 'room_';
/** Begins the speaker of a voice on the call. */
export const REMOTE_PREFIX = 'remote_speaker_';
/** Speech on the call that no voice claims. */
export const REMOTE_UNKNOWN = 'remote_unknown';

/** All that is known of one track, on its own timeline. */
export interface AlignerTrackInput {
  words: TimedWord[];
  segments: DiarizationSegment[];
  loudness: number[];
  /** Epoch milliseconds of its first sample. */
  startedAt?: number | null;
}

export interface SpokenWord extends TimedWord {
  speaker: string;
  source: MeetingTrackKind;
  /** Of the user's own hand. */
  isEdited?: boolean;
  /** As the microphone has it, which alone has heard this word of the call: it may be the user's after all. */
  echo?: SpokenWord;
}

/** One paragraph of one speaker, in seconds from the first sample of the system track. */
export interface AlignedSegment {
  speaker: string;
  source?: MeetingTrackKind;
  timestamp: number;
  end: number;
  afterCall: boolean;
  text: string;
  /** Absent where whoever transcribed it timed lines only. */
  words?: SpokenWord[] | undefined;
}

export interface AlignedTranscript {
  segments: AlignedSegment[];
  /** Null where no call is known to have ended before the recording did. */
  callEndedAt: number | null;
  /** Words of the microphone that are left out, as the call's loudspeakers may have said them. */
  echoes?: SpokenWord[] | undefined;
  /** Whether the call's echo is all that the microphone has between these seconds. */
  isOnlyEcho?: ((from: number, to: number) => boolean) | undefined;
  stats: Record<string, number>;
}
