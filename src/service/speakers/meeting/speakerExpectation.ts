import type { MeetingTrackKind } from '../../../shared/meetings/transcript/segmentFields.ts';
import { MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
import { otherSpeakerCount } from '../../../shared/speakers/speakerCount.ts';

/** The speaker settings of the meeting that is being recorded. */
export interface MeetingSpeakerConfig {
  enabled: boolean;
  /** The user included. */
  expectedCount: number;
  /** The user set the count. */
  explicit: boolean;
}

export interface SpeakerExpectation {
  /** How many voices the diarizer is asked for; -1 lets it count. */
  numSpeakers: number;
  /** How many are kept. */
  cap: number;
}

/** Only the user's own count is exact. An invitation's merges real people whenever somebody brings another along. */
export function resolveSpeakerExpectation(facts: {
  config: MeetingSpeakerConfig | null;
  /** The one that the user gave the note. */
  ownCount: number | null;
  diarizedSource: MeetingTrackKind;
}): SpeakerExpectation {
  const { config, ownCount, diarizedSource } = facts;
  const exact = config?.explicit ? config.expectedCount : ownCount;
  if (exact === null) return { numSpeakers: -1, cap: MAX_SPEAKER_COUNT };
  const count = diarizedSource === 'mic' ? Math.min(exact, MAX_SPEAKER_COUNT) : otherSpeakerCount(exact);
  return { numSpeakers: count, cap: count };
}
