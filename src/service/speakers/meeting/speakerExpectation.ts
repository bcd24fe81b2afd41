import type { MeetingTrackKind } from '../../../shared/meetings/transcriptSegment.ts';
import { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } from '../../../shared/speakers/constants.ts';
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

export function resolveSpeakerExpectation(facts: {
  config: MeetingSpeakerConfig | null;
  /** What the note expects. People who were added during the meeting outrank the count that it began with. */
  noteCount: number | null;
  /** How many voices live identification told apart; null where it did not run. */
  liveVoices: number | null;
  diarizedSource: MeetingTrackKind;
}): SpeakerExpectation {
  const { config, noteCount, liveVoices, diarizedSource } = facts;
  const exactly = (count: number) => ({ numSpeakers: count, cap: count });
  const total = config?.explicit ? config.expectedCount : noteCount;
  if (total !== null) {
    return exactly(diarizedSource === 'mic' ? Math.min(total, MAX_SPEAKER_COUNT) : otherSpeakerCount(total));
  }
  if (liveVoices !== null && liveVoices >= 2) return exactly(Math.min(liveVoices, MAX_SPEAKER_COUNT));
  if (diarizedSource === 'mic') return { numSpeakers: -1, cap: DEFAULT_EXPECTED_SPEAKER_COUNT };
  // That nobody listened is no sign that only one spoke.
  return { numSpeakers: -1, cap: liveVoices === null ? MAX_SPEAKER_COUNT : 1 };
}
