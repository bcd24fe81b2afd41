import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import type { CapturedTracks } from '../capture/records.ts';

export interface DiarizationInput {
  pcmPath: string | null;
  startedAt: number | null;
  diarizedSource: MeetingTrackKind;
}

/** The speakers of a call are on the system's track; those of a meeting in a room are on the microphone's. */
export function resolveDiarizationInput(tracks: CapturedTracks, systemAudioHeard: boolean): DiarizationInput {
  const diarizedSource = systemAudioHeard || !tracks.mic ? 'system' : 'mic';
  const track = tracks[diarizedSource];
  return { pcmPath: track?.pcmPath ?? null, startedAt: track?.startedAt ?? null, diarizedSource };
}
